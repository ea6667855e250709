const link = /\[([^[\]\n]*)\]\(([^)\n]{0,2000})\)/g;

const pcPath = /^<?(?:\/|[a-z]:[\\/])/i;

/** Every link as its label; with `addresses` followed by its target in parentheses, unless that is a file of the PC. */
export function flattenMarkdownLinks(text: string, addresses = false): string {
  return text.replace(link, (whole, label: string, inside: string) => {
    if (!addresses) return label;
    const target = inside
      .trim()
      .replace(/\s"[^"]*"$/, '')
      .trim();
    if (!target) return whole;
    if (label && pcPath.test(target)) return label;
    return !label || label === target ? target : `${label} (${target})`;
  });
}
