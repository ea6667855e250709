import { expect, test } from 'vitest';
import { asksForRepeat } from './is-repeated.ts';
import { readTimes } from './read-times.ts';
import { removeTimePhrase } from './remove-time-phrase.ts';

const zone = 'Europe/Berlin';
const timesIn = (text: string, now: number) => {
  const { sure, offered } = readTimes(text, now, zone);
  return sure ? [sure] : offered;
};
const monday = '2026-01-12T15:00+01:00';
// The clocks go forward on 29 March and back on 25 October.
const beforeSpring = '2026-03-28T15:00+01:00';
const beforeAutumn = '2026-10-24T15:00+02:00';

// A row: now, the text with each phrase «marked», then what the phrases mean.
test.each([
  [monday, 'Treffen «morgen um 10»', '2026-01-13T10:00+01:00'],
  ['2026-01-12T02:00+01:00', '«morgen um 10»', '2026-01-12T10:00+01:00'],
  [monday, '«heute Abend um 8»', '2026-01-12T20:00+01:00'],
  [monday, '«tonight at 9»', '2026-01-12T21:00+01:00'],
  [monday, '«um 8»', '2026-01-13T08:00+01:00'],
  [monday, '«um drei nachmittags» am Fenster', '2026-01-13T15:00+01:00'],
  [monday, '«Montag» oder «diesen Montag»', '2026-01-19T00:00+01:00 all day', '2026-01-12T00:00+01:00 all day'],
  [monday, '«Monday 9am» or «Monday at 4 p.m.»', '2026-01-19T09:00+01:00', '2026-01-12T16:00+01:00'],
  ['2026-01-13T15:00+01:00', '«nächsten Montag»', '2026-01-19T00:00+01:00 all day'],
  [monday, '«Freitagabend 7 Uhr»', '2026-01-16T19:00+01:00'],
  [monday, '«next Friday 3pm», or by «wed»', '2026-01-16T15:00+01:00', '2026-01-14T00:00+01:00 all day'],
  [monday, '«Fri»', '2026-01-16T00:00+01:00 all day'],
  [monday, 'Fri is the day, as is Wed'],
  [monday, '«the day after tomorrow, seven o’clock»', '2026-01-14T07:00+01:00'],
  [monday, '«in einer halben Stunde»', '2026-01-12T15:30+01:00 from now'],
  [monday, '«in 1,5 Stunden» «in 5m»', '2026-01-12T16:30+01:00 from now', '2026-01-12T15:05+01:00 from now'],
  [monday, '«in 1.5 days»', '2026-01-14T00:00+01:00 all day'],
  [monday, '«5.1.» und «Fr, 3.4.26»', '2027-01-05T00:00+01:00 all day', '2026-04-03T00:00+02:00 all day'],
  [monday, '«Dienstag, 5. Mai um 14:30»', '2026-05-05T14:30+02:00'],
  [monday, '«May 5, 2027» or «5th of March»', '2027-05-05T00:00+02:00 all day', '2026-03-05T00:00+01:00 all day'],
  [monday, '«2026-02-01T15:30»', '2026-02-01T15:30+01:00'],
  [monday, 'um «10.12.» oder «um 10.30»', '2026-12-10T00:00+01:00 all day', '2026-01-13T10:30+01:00'],
  [monday, 'Abfahrt «um 9.05 Uhr».', '2026-01-13T09:05+01:00'],
  [monday, '«um 15 am Freitag», oder «um 12 am 15. Mai»', '2026-01-16T15:00+01:00', '2026-05-15T12:00+02:00'],
  [monday, 'so «5 Uhr» oder «So 10:00»', '2026-01-12T17:00+01:00', '2026-01-18T10:00+01:00'],
  [monday, '«Mi 9» Sport «/17:15»', '2026-01-14T09:00+01:00', '2026-01-12T17:15+01:00'],
  [monday, '«morgen 10», aber «morgen» 10 Eier', '2026-01-13T10:00+01:00', '2026-01-13T00:00+01:00 all day'],
  [monday, '«at 9 am tomorrow» or «9 am Friday»', '2026-01-13T09:00+01:00', '2026-01-16T09:00+01:00'],
  [monday, 'Urlaub ab «5. Mai», Arbeit «ab 9»', '2026-05-05T00:00+02:00 all day', '2026-01-13T09:00+01:00'],
  [monday, '«um 1 Uhr mittags» oder «11 Uhr mittags»', '2026-01-13T13:00+01:00', '2026-01-13T11:00+01:00'],
  [monday, '«heute Nacht um 2» oder «11 Uhr nachts»', '2026-01-13T02:00+01:00', '2026-01-12T23:00+01:00'],
  [monday, '«Freitagnacht um 2» oder «Freitag, 2 Uhr nachts»', '2026-01-17T02:00+01:00', '2026-01-16T02:00+01:00'],
  [monday, '«morgen 12 Uhr nachts» or «tonight at 5»', '2026-01-14T00:00+01:00', '2026-01-12T17:00+01:00'],
  [monday, 'Einkauf «morgen um halb sechs»: Milch', '2026-01-13T17:30+01:00'],
  [monday, '«Freitag halb 8 Uhr abends» oder «halb zwölf nachts»', '2026-01-16T19:30+01:00', '2026-01-12T23:30+01:00'],
  [monday, '«um viertel vor eins» oder «dreiviertel acht»', '2026-01-13T12:45+01:00', '2026-01-13T07:45+01:00'],
  [monday, '«um zehn vor acht» or «morgen früh halb fünf»', '2026-01-13T07:50+01:00', '2026-01-13T04:30+01:00'],
  [monday, '«nächste Woche Dienstag um 9»', '2026-01-20T09:00+01:00'],
  [monday, '«Sunday next week» or «Sonntag»', '2026-01-25T00:00+01:00 all day', '2026-01-18T00:00+01:00 all day'],
  [monday, '«um 8 Uhr 30», «vierzehn Uhr dreißig»', '2026-01-13T08:30+01:00', '2026-01-13T14:30+01:00'],
  [monday, '«heute um vier» oder «heute morgen um vier»', '2026-01-12T16:00+01:00', '2026-01-12T04:00+01:00'],
  [monday, 'am «14. um 9», am «3.», am 2. Tag', '2026-01-14T09:00+01:00', '2026-02-03T00:00+01:00 all day'],
  [monday, '«von 14 bis 16 Uhr» or «11-1pm»', '2026-01-13T14:00+01:00', '2026-01-13T11:00+01:00'],
  [monday, 'ein halb volles Glas, drei viertel der Kosten, a quarter to half of them'],
  [monday, '«12am»', '2026-01-13T00:00+01:00'],
  [monday, 'Größe ﬁx 😀 «U\u0308bermorgen»', '2026-01-14T00:00+01:00 all day'],
  [monday, 'Guten Morgen, in minutes, 31.2., 13pm, 25:00, version 2.3.4, https://x.test/10:30'],
  [monday, 'in 99999999999 days, in 99999999999999 h, 9999-12-31'],
  [beforeSpring, '«morgen 02:30»', '2026-03-29T03:30+02:00'],
  [beforeSpring, '«tomorrow 3pm» is not «in 24 hours»', '2026-03-29T15:00+02:00', '2026-03-29T16:00+02:00 from now'],
  [beforeSpring, '«Sunday» and «in zwei Tagen»', '2026-03-29T00:00+01:00 all day', '2026-03-30T00:00+02:00 all day'],
  [beforeAutumn, '«tomorrow at 01:30» or «morgen 02:30»', '2026-10-25T01:30+02:00', '2026-10-25T02:30+01:00'],
  [beforeAutumn, '«um 14 Uhr» oder «in 24 Stunden»', '2026-10-25T14:00+01:00', '2026-10-25T14:00+01:00 from now'],
  [beforeAutumn, '«in a week at 9»', '2026-10-31T09:00+01:00'],
])('at %s: %s', (now, marked, ...meanings) => {
  const found = timesIn(marked.replace(/[«»]/g, ''), Date.parse(now));
  expect(found.map(({ text }) => text)).toEqual(marked.match(/(?<=«)[^»]+/g) ?? []);
  expect(found.map(({ at, allDay, fromNow }) => [new Date(at), allDay ? 'all day' : fromNow && 'from now'])).toEqual(
    meanings.map((meaning) => [new Date(meaning.slice(0, 22)), meaning.slice(23) || undefined]),
  );
});

test.each([
  ['Zahnarzt am Montag, bitte', 'Zahnarzt, bitte'],
  ['Tomorrow 9am: call Ada!', 'call Ada!'],
  ['Milch, morgen, Eier', 'Milch, Eier'],
  ['Team morgen – ', 'Team'],
  ['für morgen', ''],
])('%j without its time is %j', (text, rest) => {
  expect(removeTimePhrase(text, timesIn(text, Date.parse(monday))[0]!)).toBe(rest);
});

test.each([
  ['Standup Mo-Fr 9:15', true],
  ['Training Monday and Thursday at 6pm', true],
  ['Report every Monday', true],
  ['Pay the rent every last Friday', true],
  ['Miete jeden letzten Werktag', true],
  ['Call Tom last Friday', false],
  ['Urlaub Mo-Fr', false],
  ['Join the daily at 15:00', false],
])('%j asks for something that comes again: %s', (line, expected) => {
  expect(asksForRepeat(line)).toBe(expected);
});

test('long runs of white space keep no place from being found', () => {
  const [spaces, breaks] = [' '.repeat(100_000), ' \n'.repeat(50_000)];
  const text = `Call${spaces}tomorrow${spaces}at 3pm${breaks}Milk`;
  expect(timesIn(text, Date.parse(monday))).toMatchObject([{ start: 100_004, end: text.length - breaks.length - 4 }]);
});

test('a thousand times in a line that wants a reminder are found in one go', () => {
  const phrases = timesIn('Remind me before at 15:00 '.repeat(1500), Date.parse(monday));
  expect(phrases.filter(({ vagueReminder }) => vagueReminder)).toHaveLength(1500);
});
