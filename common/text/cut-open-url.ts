/** Without a web address that ends the text: one that is still being written is not read out. */
export function cutOpenUrl(text: string): string {
  return text.replace(/\b(?:https?|wss?):\/\/[^\s"'`<>\\]*$/i, '');
}
