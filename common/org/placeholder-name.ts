const placeholder = /^(company[-\s]\d+|first( company)?|unnamed company)$/i;

/** What a company is called while nobody has named it. */
export function isPlaceholderName(name: string): boolean {
  return !name.trim() || placeholder.test(name.trim());
}
