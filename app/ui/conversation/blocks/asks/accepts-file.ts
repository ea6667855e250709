export function acceptsFile(file: { name: string; type: string }, accept: string[]): boolean {
  const [name, type] = [file.name.toLowerCase(), file.type.toLowerCase()];
  const fits = (entry: string) => {
    if (entry.endsWith('/*')) return entry === '*/*' || type.startsWith(entry.slice(0, -1));
    return entry.includes('/') ? type === entry : name.endsWith(entry.startsWith('.') ? entry : `.${entry}`);
  };
  return accept.length === 0 || accept.some((entry) => entry.trim() && fits(entry.trim().toLowerCase()));
}
