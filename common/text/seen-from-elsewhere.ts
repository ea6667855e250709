/**
 * What was written for whoever sits at a PC, for a reader elsewhere: "Only on this PC" becomes "Only on your PC “Desk”". A
 * colleague, who is not told the name, reads "Only on the PC".
 */
export function seenFromElsewhere(text: string, pcName: string | undefined): string {
  let name = pcName ? ` “${pcName}”` : '';
  return text.replace(/\b(t)his\s+(?:PC|computer)\b(['’]s\b)?/gi, (_, t: string, owns = '') => {
    const whose = !pcName ? `${t}he` : t === 'T' ? 'Your' : 'your';
    const called = owns || name;
    // Once is enough in a text.
    if (!owns) name = '';
    return `${whose} PC${called}`;
  });
}
