/** On a field that takes a message to somebody, in lower case. */
export const messageFieldWords = /(?<!\p{L})(?:nachricht|message|chat|schreib|antwort|reply)/u;
