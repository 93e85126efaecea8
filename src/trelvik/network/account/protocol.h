#pragma once

// The words of the account server's protocol (docs/service-protocols.md).
namespace Backup::Online {

// Actions.
inline constexpr char XmlRequestGetRedirect[] = "GetRedirect";
inline constexpr char XmlRequestGetSubaccounts[] = "GetSubaccountsList";
inline constexpr char XmlRequestUpdateSubaccounts[] = "UpdateSubaccounts";
inline constexpr char XmlRequestUpdateStorageSize[] = "UpdateStorageSize";
inline constexpr char XmlRequestCheckAccount[] = "CheckAccount";
inline constexpr char XmlRequestGetAccessToken[] = "GetMachineToken";
inline constexpr char XmlRequestStartMovingToCloud[] = "StartMovingToCloud";
inline constexpr char XmlRequestFinishMovingToCloud[] = "FinishMovingToCloud";
inline constexpr char XmlRequestQuotaExceeding[] = "QuotaExceeding";

// The frame of requests and answers.
inline constexpr char XmlFakeTag[] = "<!DOCTYPE RequestRPC>";
inline constexpr char XmlActionTag[] = "Action";
inline constexpr char XmlSignTag[] = "Sign";
inline constexpr char XmlDataTag[] = "Data";
inline constexpr char XmlStatusTag[] = "Status";
inline constexpr char XmlDescriptionTag[] = "Description";

// Their data.
inline constexpr char XmlAccountIdTag[] = "AccountId";
inline constexpr char XmlAccountTag[] = "Account";
inline constexpr char XmlBackupsAllowedTag[] = "BackupsAllowed";
inline constexpr char XmlBlockedTag[] = "Blocked";
inline constexpr char XmlBrandIdTag[] = "BrandId";
inline constexpr char XmlCipherTag[] = "Cipher";
inline constexpr char XmlClientTag[] = "Client";
inline constexpr char XmlCurrentStorageSizeTag[] = "CurrentStorageSize";
inline constexpr char XmlEmailAddressTag[] = "EmailAddress";
inline constexpr char XmlExpireTag[] = "Expire";
inline constexpr char XmlHostTag[] = "Host";
inline constexpr char XmlInstancesTag[] = "Instances";
inline constexpr char XmlJwtTag[] = "JWT";
inline constexpr char XmlLastModifiedTimeTag[] = "LastModifiedTime";
inline constexpr char XmlMachineId[] = "MachineId";
inline constexpr char XmlNameTag[] = "Name";
inline constexpr char XmlPasswordTag[] = "Password";
inline constexpr char XmlPortTag[] = "Port";
inline constexpr char XmlQuotaKindTag[] = "QuotaKind";
inline constexpr char XmlReasonTag[] = "Reason";
inline constexpr char XmlSCIdTag[] = "id";
inline constexpr char XmlStorageIdTag[] = "StorageId";
inline constexpr char XmlSubaccountTag[] = "Subaccount";
inline constexpr char XmlSubaccountsTag[] = "Subaccounts";
inline constexpr char XmlTokenTag[] = "Token";
inline constexpr char XmlVersionTag[] = "Version";

// Who we say we are.
inline constexpr char BrandId[] = "1";
inline constexpr char ClientName[] = "KWD11 Agent";

// The server counts storage in MiB.
inline constexpr int kStorageUnitShift = 20;

}  // namespace Backup::Online
