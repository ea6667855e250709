// The marks as they stand inside a text: what clients send and what agents read.
import { oneLine } from '../text/cut-text.ts';
import { wholePercent } from './marks.ts';

export const dictationStart = '⟦Diktat⟧';
export const dictationEnd = '⟦/Diktat⟧';
/** The reading of a place where nothing was understood. */
export const noReading = '…';

export const dictationNote =
  "(In dictated text ⟦?reading|sure %|other words %⟧ is a place the speech recognition was unsure of: I read it with the chat's context and take the words that fit best. ⟦Diktat⟧…⟦/Diktat⟧ holds what the person spoke: the whole message, or the spoken part of a partly typed one.)";

interface Alternative {
  text: string;
  percent?: number;
}

interface UncertainPlace {
  reading: string;
  percent?: number;
  alternatives: Alternative[];
  heard?: string;
}

export function hasDictationMarks(text: string): boolean {
  return text.includes('⟦?') || text.includes(dictationStart);
}

export function writeUncertainMark(reading: string, percent?: number, alternatives: Alternative[] = []): string {
  const others = alternatives.map((other) => `${cleanMarkField(other.text)} ${percentText(other.percent)}`.trim());
  const fields = [cleanMarkField(reading) || noReading, percentText(percent), others.filter(Boolean).join('; ')];
  while (fields.at(-1) === '') fields.pop();
  return `⟦?${fields.join('|')}⟧`;
}

/** Reads what stands between "⟦?" and "⟧". */
export function parseUncertainMark(fields: string): UncertainPlace {
  const [reading = '', sure = '', others = '', heard] = fields.split('|').map((field) => field.trim());
  const alternatives = others
    .split(';')
    .map((other) => other.trim())
    .filter(Boolean)
    .map(parseAlternative);
  return { reading, percent: parsePercent(sure), alternatives, ...(heard && { heard }) };
}

function parseAlternative(field: string): Alternative {
  const [, text, percent] = /^(.*\S)\s+(\d+(?:[.,]\d+)?)\s*%$/s.exec(field) ?? [];
  return text && percent ? { text, percent: parsePercent(percent) } : { text: field };
}

function parsePercent(text: string): number | undefined {
  const digits = text.replaceAll('%', '').replace(',', '.').trim();
  return digits && Number.isFinite(Number(digits)) ? Number(digits) : undefined;
}

function percentText(percent: number | undefined): string {
  const whole = wholePercent(percent);
  return whole === undefined ? '' : `${whole}%`;
}

function cleanMarkField(text: string): string {
  return oneLine(text.replace(/[⟦⟧|]/g, ' '));
}
