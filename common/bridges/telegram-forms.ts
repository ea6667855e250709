/** The part before the colon is the bot's id. The token becomes part of an address, so nothing else may pass. */
export const botTokenPattern = /^\d{1,20}:[\w-]{20,128}$/;
/** A private chat has its user's id, a group a negative one; a channel may also go by its name. */
export const telegramChatIdPattern = /^(?:-?\d{1,20}|@\w{4,32})$/;

/** Until an account is linked, who writes there speaks as the person. */
export function isPrivateTelegramChat(chatId: string): boolean {
  return /^\d+$/.test(chatId.trim());
}
