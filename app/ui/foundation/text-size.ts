import { type Signal, signal } from '@preact/signals';
import { clamp } from '../../../common/clamp.ts';
import { type LocalKey, readLocal, writeLocal } from './storage/local-store.ts';

interface SizeKind {
  base: number;
  min: number;
  max: number;
  key: LocalKey;
  px: Signal<number>;
  /** The style variables that a ratio to the base size sets. */
  variables(ratio: number): Record<string, string>;
}

/** Labels and controls. */
export const labelSize: SizeKind = {
  base: 13,
  min: 10,
  max: 17,
  key: 'ot.labelPx',
  px: signal(13),
  variables: (ratio) => ({ '--ui-text': `calc(var(--ui-base) * ${ratio})` }),
};

/** Chats, prompts and other long texts. */
export const textSize: SizeKind = {
  base: 14,
  min: 10,
  max: 24,
  key: 'ot.textPx',
  px: signal(14),
  variables: (ratio) => ({ '--text-size': `calc(var(--text-base) * ${ratio})`, '--chat-zoom': `${ratio}` }),
};

export function clampSize(value: number | string | undefined, { base, min, max }: SizeKind): number {
  const size = typeof value === 'string' ? Number(value.replace(',', '.').trim() || undefined) : value;
  return size !== undefined && Number.isFinite(size) ? clamp(Math.round(size), min, max) : base;
}

/** One step larger or smaller; 0 is back to the base size. */
export function sizeKeyStep(key: string, command: boolean, alt: boolean): number | undefined {
  return command && !alt ? { '+': 1, '=': 1, '-': -1, _: -1, '0': 0 }[key] : undefined;
}

/** Gives the size that holds now. */
export function setTextSize(kind: SizeKind, value: number | string): number {
  const px = clampSize(value, kind);
  applySize(kind, px);
  writeLocal(kind.key, px === kind.base ? undefined : String(px));
  return px;
}

export function restoreTextSizes(): void {
  for (const kind of [labelSize, textSize]) applySize(kind, clampSize(readLocal(kind.key), kind));
}

function applySize(kind: SizeKind, px: number): void {
  kind.px.value = px;
  for (const [name, value] of Object.entries(kind.variables(Number((px / kind.base).toFixed(4))))) {
    document.documentElement.style.setProperty(name, px === kind.base ? null : value);
  }
}
