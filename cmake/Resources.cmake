# Turns resources/ into the header of text identifiers and the resource module.

set(TRELVIK_RESOURCE_MODULE ${PROJECT_BINARY_DIR}/resources/module.dat)

block()
  set(from ${PROJECT_SOURCE_DIR}/resources)
  set(header ${PROJECT_BINARY_DIR}/generated/trelvik/core/texts.h)
  set(messages ${PROJECT_BINARY_DIR}/resources/msp_trelvik_tool.msg)
  # Debian's own authorities only: what was added to the building machine must not be shipped.
  file(GLOB authorities CONFIGURE_DEPENDS /usr/share/ca-certificates/mozilla/*.crt)
  if(NOT authorities)
    message(FATAL_ERROR "The certificate bundle needs the package ca-certificates")
  endif()

  add_custom_command(
    OUTPUT ${header} ${messages}
    COMMAND ${PYTHON} ${CMAKE_CURRENT_LIST_DIR}/compile_texts.py ${from}/texts.txt ${header}
            ${messages}
    DEPENDS ${CMAKE_CURRENT_LIST_DIR}/compile_texts.py ${from}/texts.txt
    COMMENT "Compiling the texts"
    VERBATIM)
  add_custom_target(texts DEPENDS ${header} ${messages})

  add_custom_command(
    OUTPUT ${TRELVIK_RESOURCE_MODULE}
    COMMAND ${PYTHON} ${CMAKE_CURRENT_LIST_DIR}/pack_module.py ${TRELVIK_RESOURCE_MODULE}
            --files ${messages} ${from}/resource.xml --authorities ${authorities}
    DEPENDS ${CMAKE_CURRENT_LIST_DIR}/pack_module.py texts ${messages} ${from}/resource.xml
            ${authorities}
    COMMENT "Packing the resource module"
    VERBATIM)
  add_custom_target(resource_module ALL DEPENDS ${TRELVIK_RESOURCE_MODULE})
endblock()

# Puts <program>.dat beside a program. Without it the program aborts at its first text.
function(trelvik_resource_module program)
  set(copy ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${program}.dat)
  add_custom_command(
    OUTPUT ${copy}
    COMMAND ${CMAKE_COMMAND} -E copy ${TRELVIK_RESOURCE_MODULE} ${copy}
    DEPENDS resource_module ${TRELVIK_RESOURCE_MODULE}
    VERBATIM)
  target_sources(${program} PRIVATE ${copy})
endfunction()
