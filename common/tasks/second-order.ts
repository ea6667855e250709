import { once } from '../once.ts';

/** What a line asks for besides the matter that gets its time: "…, and find her number in my mail". */
interface SecondOrder {
  /** Where the words that join it to the rest begin. */
  start: number;
  text: string;
}

const raw = String.raw;

// Only what finds something out: "remind me at 9 to call Ada and pay her" is all the person's own, and so is "go home, find my
// keys and lock the door", which names no place that an agent could look into. "Tell me if Ann is late" can't be found out.
const patterns = once(() => {
  const place = raw`(?:(?:e-?)?mails?|inbox|files|notes|contacts|calendar|chats?|web|internet)`;
  const searching = raw`(?:find|look\s+for|search|dig\s+(?:up|out))(?=[^\n]*\s(?:in|on|from)\s+(?:my|our|the)\s+${place}(?![\p{L}]))`;
  const asking = raw`(?:find\s+out|look\s+up|(?:get|give|send|show|tell)\s+me(?!\s+(?:if|when|whether|once)\s))`;
  const german = raw`(?:suche?|finde|schaue?|gucke?|sieh|(?:gib|sage?|schicke?|zeige?|hole?)\s+mir(?!,?\s+(?:wenn|falls|ob|sobald|bescheid)(?![\p{L}])))`;
  const polite = raw`(?:(?:please|also|then|bitte|auch|dann)\s+)*`;
  const order = (verb: string) => raw`${polite}(?<order>${verb}(?![\p{L}]).+)`;
  return [
    new RegExp(raw`(?:\s*[,;.]\s*(?:and\s+)?|\s+and\s+)${order(searching)}`, 'iu'),
    new RegExp(raw`\s*[,;.]\s*(?:and\s+)?${order(asking)}`, 'iu'),
    // "Suche" is a noun there.
    new RegExp(raw`(?:\s*[,;.]\s*(?:und\s+)?|\s+und\s+)${order(german)}`, 'u'),
  ];
});

export function findSecondOrder(line: string): SecondOrder | undefined {
  const found = patterns().flatMap((pattern) => {
    const match = pattern.exec(line);
    return match?.groups?.order && match.index > 0 ? { start: match.index, text: match.groups.order.trim() } : [];
  });
  return found.sort((a, b) => a.start - b.start)[0];
}
