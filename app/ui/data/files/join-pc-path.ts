/** The page may run on another system than the PC: the base tells which separator the PC uses. */
export function joinPcPath(base: string, relative: string): string {
  const separator = base.includes('\\') ? '\\' : '/';
  return base + separator + relative.replaceAll('/', separator);
}
