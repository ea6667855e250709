import { dayMs, hourMs, minuteMs, secondMs, weekMs } from '../../time/durations.ts';
import { wordTable } from '../catalog/aliases.ts';

const durationUnits = wordTable([
  [secondMs, 's sec secs second seconds sek sekunde sekunden'],
  [minuteMs, 'm min mins minute minutes minuten'],
  [hourMs, 'h hr hrs hour hours std stunde stunden'],
  [dayMs, 'd day days tag tage tagn tagen'],
  [weekMs, 'w wk wks week weeks woche wochen'],
]);

const amount = String.raw`(\d+(?:\.\d+)?)`;
const plainSeconds = new RegExp(`^${amount}$`);
const isoDuration = new RegExp(
  `^P(?:${amount}W)?(?:${amount}D)?(?:T(?=.)(?:${amount}H)?(?:${amount}M)?(?:${amount}S)?)?$`,
  'i',
);
const isoUnits = [weekMs, dayMs, hourMs, minuteMs, secondMs];
const amountWithUnit = /\s*(\d+(?:[.,]\d+)?)\s*([a-z]+)/gy;

/** "90", "PT10M", "1 h 30 min", "2,5 std". */
export function parseDurationMs(written: string): number | undefined {
  const text = written.trim();
  const ms = plainSeconds.test(text) ? Number(text) * secondMs : (isoMs(text) ?? wordsMs(text));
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
