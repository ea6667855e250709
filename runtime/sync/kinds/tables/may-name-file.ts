/** Whoever names a file by its hash keeps it. */
export function mayNameFile(text: string): boolean {
  return /[0-9a-f]{64}/.test(text);
}
