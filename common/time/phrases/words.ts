// The vocabulary of time phrases, folded: lower case, no diacritics, "ß" as "ss".

/** Each row lists the words for one value; the first row stands for `first`. */
function counted(rows: string[], first = 0): Map<string, number> {
  return valued(Object.fromEntries(rows.map((words, index) => [words, first + index])));
}

function valued(rows: Record<string, number>): Map<string, number> {
  return new Map(Object.entries(rows).flatMap(([words, value]) => words.split(' ').map((word) => [word, value])));
}

export const weekdays = counted([
  'sonntag sunday',
  'montag monday',
  'dienstag tuesday',
  'mittwoch wednesday',
  'donnerstag thursday',
  'freitag friday',
  'samstag sonnabend saturday',
]);

export const shortWeekdays = counted([
  'so sun',
  'mo mon',
  'di tue tues',
  'mi wed',
  'do thu thur thurs',
  'fr fri',
  'sa sat',
]);

const anyWeekday = [...weekdays.keys(), ...shortWeekdays.keys()].join('|');
/** "Mo-Fr", "Monday and Thursday"; `name` is the first. */
export const severalWeekdays = String.raw`(?<name>${anyWeekday})(?:\.?\s*(?:[-–,&+/]|bis|to|through|und|and)\s*(?:${anyWeekday}))+`;

export const months = counted(
  [
    'januar january jan',
    'februar february feb',
    'marz maerz march mar',
    'april apr',
    'mai may',
    'juni june jun',
    'juli july jul',
    'august aug',
    'september sept sep',
    'oktober october okt oct',
    'november nov',
    'dezember december dez dec',
  ],
  1,
);

export const hourWords = valued({
  'eins one': 1,
  'zwei two': 2,
  'drei three': 3,
  'vier four': 4,
  'funf five': 5,
  'sechs six': 6,
  'sieben seven': 7,
  'acht eight': 8,
  'neun nine': 9,
  'zehn ten': 10,
  'elf eleven': 11,
  'zwolf twelve': 12,
  'dreizehn thirteen': 13,
  'vierzehn fourteen': 14,
  'funfzehn fifteen': 15,
  'sechzehn sixteen': 16,
  'siebzehn seventeen': 17,
  'achtzehn eighteen': 18,
  'neunzehn nineteen': 19,
  'zwanzig twenty': 20,
});

/** The minutes that people count from an hour: "zehn vor acht", "five past nine". */
export const minutesBesideHour = valued({ 'funf five 5': 5, 'zehn ten 10': 10, 'zwanzig twenty 20': 20 });

export const amountWords = new Map([
  ...hourWords,
  ['anderthalb', 1.5],
  ...valued({
    'ein eine einer einem einen a an': 1,
    'funfundzwanzig twenty-five': 25,
    'dreissig thirty': 30,
    'vierzig forty': 40,
    'funfundvierzig forty-five': 45,
    'sechzig sixty': 60,
    'neunzig ninety': 90,
  }),
]);

export const unitsInMinutes = valued({
  'minuten minutes minute mins min': 1,
  'stunden stunde std hours hour hrs hr h': 60,
});

export const unitsInDays = valued({ 'tagen tage tag days day d': 1, 'wochen woche weeks week': 7 });

/** Days whose date is not looked up here. */
export const feastDays =
  "(?:easter|christmas|new\\s+year['’]?s)\\s+(?:eve|day|\\p{L}+day)|(?:oster|pfingst|weihnachts)\\p{L}*tag|heiligabend|silvester|neujahr|karfreitag";
export const feasts = 'easter|christmas|xmas|thanksgiving|halloween|birthday|geburtstag|ostern|pfingsten|weihnachten';

/** "Wake me at 5" */
export const earlyMatters = 'wake|alarm|get\\s+up|weck\\w*|aufstehen|aufwachen|breakfast|fruhstuck\\w*';
/** "Dinner at 7", "Elternabend um 8" */
const evenings =
  "(?:\\p{L}+['’]?s?\\s+)?(?:night|evening)|\\p{L}*abend(?:essen|brot)?|dinner|supper|party|concert|konzert|cinema|movies?|films?|kino|theat(?:er|re)|drinks";
/** A line that begins with it is about nothing else: not "party supplies". */
export const eveningMatter = `^\\s*(?:${evenings})(?!\\p{L})`;
/** What happens before dawn as well as after noon, or in the morning as well as in the evening: "flight at 4". */
export const anyHour = `${evenings}|flights?|fly|airport|trains?|bus|taxi|ferry|flug\\w*|fliegen|abflug|abfahrt|zug|bahnhof|faehre|fahre|bar|club|bed|sleep|bett|schlafen`;

export const eveningWords = 'abend abends nachmittag nachmittags nacht nachts evening afternoon night'.split(' ');
export const partOfDayWords = [
  ...eveningWords,
  ...'morgens fruh vormittag vormittags mittag mittags morning midday noon'.split(' '),
];
