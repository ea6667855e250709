import type { JsonObject } from '../../json.ts';
import { presentTexts } from '../../text/present-texts.ts';
import { quoted } from '../../text/wording.ts';
import type { BlockOf, BlockResult, BlockType, BlockWarning } from '../block.ts';
import type { askEntries } from '../catalog/ask-entries.ts';
import type { PropSpec } from '../catalog/catalog-entry.ts';
import type { displayEntries } from '../catalog/display-entries.ts';

type Entry = (typeof displayEntries)[number] | (typeof askEntries)[number];
type PropsOf<Type extends BlockType> = Extract<Entry, { type: Type }>['props'];

interface CoercedValues {
  string: string;
  number: number;
  boolean: boolean;
  'string[]': string[];
  'object[]': unknown[];
  object: unknown;
  any: unknown;
}

type Coerced<Prop> = Prop extends { values: readonly (infer Word)[] }
  ? Word
  : Prop extends PropSpec
    ? CoercedValues[Prop['type']]
    : never;

/** The catalog properties of a type after coercion; the compiler derives them from the catalog. */
export type Draft<Type extends BlockType> = { [Name in keyof PropsOf<Type>]?: Coerced<PropsOf<Type>[Name]> };

/** The properties as the finished block holds them (the required ones are checked afterwards), or a problem. */
export type Normalized<Type extends BlockType> = Partial<BlockOf<Type>> | string;

/** `source` is the block as it was written, for the other names that agents give its properties. */
export type Normalizer<Type extends BlockType> = (
  block: Draft<Type>,
  source: JsonObject,
  warnings: BlockWarning[],
  nested: NormalizeNested,
) => Normalized<Type>;

/** The first of a list, as many as its block shows. The agent hears of the others, and where they go. */
export function shownOf<Item>(
  items: readonly Item[],
  { max, what, others = 'the others go into another block' }: { max: number; what: string; others?: string },
  warnings: BlockWarning[],
): Item[] {
  const shown = `${max} of ${items.length} ${what} are shown`;
  if (items.length > max) warnings.push({ text: `only ${shown}: ${others}`, shown: `Only ${shown}.` });
  return items.slice(0, max);
}

/** What another version of the app may have written, or an agent by mistake: its reader is told of it in either case. */
export function unknownValue(text: string, called: string | false, written: unknown): BlockWarning {
  if (!called) return { text };
  const word = typeof written === 'string' ? ` ${quoted(written, 40)}` : '';
  return { text, shown: `Not known here: ${called}${word}.`, changes: true };
}

export function leftOutText(warnings: readonly BlockWarning[]): string {
  return [...new Set(presentTexts(warnings.map(({ shown }) => shown)))].join(' ');
}

/** Normalizes a block that stands inside another. */
export type NormalizeNested = (value: unknown) => BlockResult;
