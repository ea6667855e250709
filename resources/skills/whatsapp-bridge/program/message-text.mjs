/** What a WhatsApp message says in the chat; nothing for one that shows no text there, such as a reaction. */
export function messageText(content) {
  if (!content) return undefined;
  const { conversation, extendedTextMessage, imageMessage, videoMessage, audioMessage, documentMessage } = content;
  const text = conversation || extendedTextMessage?.text || imageMessage?.caption || videoMessage?.caption;
  if (text?.trim()) return text;
  if (imageMessage) return '[photo]';
  if (audioMessage) return '[voice message]';
  return documentMessage ? `[file ${documentMessage.fileName ?? ''}]` : undefined;
}
