// How many characters of what people write a place takes: the field on the page says what is more, and the method refuses it.

export const maxPersonName = 80;
export const maxAgentName = 80;
export const maxAgentRole = 80;
/** Other versions refuse a device whose name is longer. */
export const maxDeviceName = 60;
export const maxOutsideName = 60;
export const maxOwnName = 120;
export const maxCompanyName = 200;
export const maxChatTitle = 120;
export const maxTaskTitle = 300;
export const maxCardReply = 4000;
export const maxDeclineReason = 500;
export const maxSecretName = 120;
export const maxSecretPurpose = 4000;
export const maxWritingReason = 4000;
export const maxSkillPurpose = 1024;
export const maxCalendarName = 80;
export const maxSecretFieldName = 40;
export const maxAppName = 120;
