/** Whatever stands in quotes is somebody's own words, a file's name or code. */
const quotedOrPc = /“[^“”]*”|"[^"]*"|`[^`]*`|\b(t)his\s+(?:PC|computer)\b(['’]s\b)?/gi;

/**
 * What was written for whoever sits at a PC, for a reader elsewhere: "Only on this PC" becomes "Only on your PC “Desk”". A
 * colleague, who is not told the name, reads "Only on the PC".
 */
export function seenFromElsewhere(text: string, pcName: string | undefined): string {
  let name = pcName ? ` “${pcName}”` : '';
  return text.replace(quotedOrPc, (found, t: string | undefined, owns = '') => {
    if (!t) return found;
    const whose = !pcName ? `${t}he` : t === 'T' ? 'Your' : 'your';
    const called = owns || name;
    // Once is enough in a text.
    if (!owns) name = '';
    return `${whose} PC${called}`;
  });
}
