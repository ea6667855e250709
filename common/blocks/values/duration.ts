import { wordTable } from '../catalog/aliases.ts';

const second = 1000;
const minute = 60 * second;
const hour = 60 * minute;
const day = 24 * hour;
const week = 7 * day;

const durationUnits = wordTable([
  [second, 's sec secs second seconds sek sekunde sekunden'],
  [minute, 'm min mins minute minutes minuten'],
  [hour, 'h hr hrs hour hours std stunde stunden'],
  [day, 'd day days tag tage tagn tagen'],
  [week, 'w wk wks week weeks woche wochen'],
]);

const amount = String.raw`(\d+(?:\.\d+)?)`;
const plainSeconds = new RegExp(`^${amount}$`);
const isoDuration = new RegExp(
  `^P(?:${amount}W)?(?:${amount}D)?(?:T(?=.)(?:${amount}H)?(?:${amount}M)?(?:${amount}S)?)?$`,
  'i',
);
const isoUnits = [week, day, hour, minute, second];
const amountWithUnit = /\s*(\d+(?:[.,]\d+)?)\s*([a-z]+)/gy;

/** "90", "PT10M", "1 h 30 min", "2,5 std". */
export function parseDurationMs(written: string): number | undefined {
  const text = written.trim();
  const ms = plainSeconds.test(text) ? Number(text) * second : (isoMs(text) ?? wordsMs(text));
  return ms && Number.isFinite(ms) ? ms : undefined;
}

function isoMs(text: string): number | undefined {
  const amounts = isoDuration.exec(text)?.slice(1);
  return amounts && isoUnits.reduce((sum, unit, place) => sum + unit * Number(amounts[place] ?? 0), 0);
}

function wordsMs(written: string): number | undefined {
  const text = written.toLowerCase().replace(/\b(?:and|und)\b|,(?!\d)/g, ' ');
  let ms = 0;
  let covered = 0;
  for (const [pair, count = '', word = ''] of text.matchAll(amountWithUnit)) {
    const unit = durationUnits.get(word);
    if (!unit) return undefined;
    ms += Number(count.replace(',', '.')) * unit;
    covered += pair.length;
  }
  return text.slice(covered).trim() ? undefined : ms;
}
