import type { JsonObject } from '../../../../common/json.ts';
import type { StructuredRequest } from '../../../models/helper-calls/structured-runner.ts';

const keypad = 'entry code at the front garden gate keypad';
/** Two of them differ in one word. */
export const subjects = [
  `left ${keypad}`,
  `right ${keypad}`,
  'office rent',
  'phone of Jonas',
  'birthday of Marta',
] as const;
export type Subject = (typeof subjects)[number];

export const sentence = (subject: Subject, value: string) => `The ${subject} is ${value}.`;
export const titleOf = (subject: Subject) => /(?<= of )\w+/.exec(subject)?.[0] ?? subject;
export const valuesIn = (text: string) => text.match(/\bv\d+x\b/g) ?? [];

interface Entry {
  number: number;
  title: string;
  at: string;
  by: string;
  says: string;
}

const entryLine =
  /^(?:(?:written|changed): )?#(\d+) (.+?)(?: – [^(]+)? \((.+?), (\d{4}-\d\d-\d\d \d\d:\d\d)(?:, said by (.+))?\) – (?:begins|now says): (.*)$/;
const chatLineStart = /^\[\d+\]/;
const chatLine = /^\[(\d+)\] (\d{4}-\d\d-\d\d \d\d:\d\d), ([^:]+): The (.+) is (v\d+x)\.$/;

/**
 * A companion that keeps what people say and points at what is asked for, and knows nothing but what its request holds. Now and
 * then it is careless, as small models are.
 */
export function honestMind(random: (below: number) => number) {
  return async ({ prompt }: StructuredRequest): Promise<JsonObject> => {
    const entries = new Map<number, Entry>();
    for (const line of prompt.split('\n')) {
      const [, n, title = '', , at = '', by = '', says = ''] = entryLine.exec(line) ?? [];
      if (n) entries.set(Number(n), { number: Number(n), title, at, by, says });
      const gone = /^forgotten: #(\d+)$/.exec(line)?.[1];
      if (gone) entries.delete(Number(gone));
    }
    const news = prompt.slice(prompt.lastIndexOf('\n— ') + 1).split('\n');
    const said = new Map<string, { n: number; at: string; by: string; subject: Subject; value: string }>();
    for (const line of news) {
      const [, n, at = '', who = '', subject, value = ''] = chatLine.exec(line) ?? [];
      const by = who === 'The person' ? '' : who;
      if (n && !who.includes('agent'))
        said.set(`${by} ${subject}`, { n: Number(n), at, by, subject: subject as Subject, value });
    }
    const keep = [...said.values()].flatMap(({ n, at, by, subject, value }) => {
      const about = [...entries.values()].filter(({ title }) => title === titleOf(subject));
      const own = about.find((entry) => entry.by === by) ?? (by === '' ? about[0] : undefined);
      const careless = random(4) === 0;
      if (own?.says.includes(value) || (own && own.at > at && !careless)) return [];
      const old = own && sentence(subject, valuesIn(own.says)[0] ?? '');
      return {
        n: careless ? (about[0]?.number ?? 0) : (own?.number ?? 0),
        from: [n],
        folder: subject.includes(' of ') ? 'people' : 'company',
        kind: 'fact',
        title: titleOf(subject),
        text: sentence(subject, value),
        instead: careless ? '' : (old ?? ''),
      };
    });
    const newest = news.findLast((line) => chatLineStart.test(line)) ?? '';
    const asked = subjects.find((subject) => newest.includes(`What is the ${subject}?`));
    const hints = [...entries.values()]
      .filter(({ title }) => asked && title === titleOf(asked))
      .map(({ number, says }) => ({ n: number, line: `It is ${valuesIn(says)[0]}.` }));
    // What was said last comes first: the app takes three.
    return { keep: keep.toReversed().slice(0, 3), hints };
  };
}
