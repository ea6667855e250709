/** The form in which file contents are compared: no byte-order mark, LF line ends, no trailing white space. */
export function normalizeText(text: string): string {
  return text
    .replace(/^\uFEFF/, '')
    .replace(/\r\n?/g, '\n')
    .trimEnd();
}
