import type { WaitResult } from './wait-condition.ts';

/** "Waited 2.3 s: it came – Saved." */
export function waitedText({ met, afterMs, seen = '' }: WaitResult, { condition = true, more = '' } = {}): string {
  const outcome = met ? ': it came' : ': it did not come in time';
  const head = `Waited ${secondsText(afterMs)} s${condition ? outcome : ''}`;
  return seen.startsWith('\n') ? `${head}${more}.${seen}` : `${head}${seen && ` – ${seen}`}${more}.`;
}

function secondsText(ms: number): string {
  return String(Math.round(ms / 100) / 10);
}
