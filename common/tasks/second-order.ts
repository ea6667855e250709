import { once } from '../once.ts';

/** What a line asks for besides the matter that gets its time: "…, and find her number in my mail". */
export interface SecondOrder {
  /** Where the words that join it to the rest begin. */
  start: number;
  text: string;
}

const raw = String.raw;

// Only what finds something out: "remind me at 9 to call Ada and pay her" is all the person's own.
const patterns = once(() => {
  const english = raw`(?:find|look\s+(?:up|for)|search|dig\s+(?:up|out)|(?:get|give|send|show|tell)\s+me)(?![\p{L}])`;
  const german = raw`(?:such[e]?|finde|schau[e]?|guck[e]?|sieh|(?:gib|sag[e]?|schick[e]?|zeig[e]?|hol[e]?)\s+mir)(?![\p{L}])`;
  const polite = raw`(?:(?:please|also|then|bitte|auch|dann)\s+)*`;
  const where = raw`(?=[^\n]*\s(?:in|on|from)\s+(?:my|our|the)\s+(?:e-?mails?|inbox|files|notes|contacts|calendar|chats?|web|internet)(?![\p{L}]))`;
  return [
    raw`\s*[,;.]\s*(?:and\s+)?${polite}(?<order>${english}.+)`,
    raw`\s+and\s+${polite}${where}(?<order>${english}.+)`,
    raw`\s*(?:[,;.]\s*(?:und\s+)?|\s+und\s+)${polite}(?<order>${german}.+)`,
  ].map((pattern) => new RegExp(pattern, 'iu'));
});

export function findSecondOrder(line: string): SecondOrder | undefined {
  const found = patterns().flatMap((pattern) => {
    const match = pattern.exec(line);
    return match?.groups?.order && match.index > 0 ? { start: match.index, text: match.groups.order.trim() } : [];
  });
  return found.sort((a, b) => a.start - b.start)[0];
}
