/** A shorter key is a placeholder such as "none", which answers may well contain. */
const minKeyLength = 8;

export function redactKey(text: string, key: string | undefined): string {
  return key && key.length >= minKeyLength ? text.replaceAll(key, '[redacted]') : text;
}
