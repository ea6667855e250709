import type { BlockType } from '../block.ts';

interface AnyProp {
  /** The form that the written value is coerced to. */
  type: 'string' | 'number' | 'boolean' | 'object' | 'object[]' | 'string[]' | 'any';
  required?: true;
  doc?: string;
}

/** Takes one of these words alone. Another version of the app may have written others. */
interface WordProp extends AnyProp {
  type: 'string';
  values: readonly string[];
  /** What it is called to people, who are told of a word that isn't among them. False where only the look depends on it. */
  called: string | false;
}

export type PropSpec = WordProp | (AnyProp & { values?: undefined });

export interface CatalogEntry {
  type: BlockType;
  kind: 'display' | 'ask';
  /** Lite types are offered to agents in both prompt tiers. */
  tier: 'lite' | 'full';
  /** Still read and shown, never offered. */
  legacy?: true;
  doc: string;
  signature: string;
  props: Record<string, PropSpec>;
  /** For asks: how the person's answer reaches the agent. */
  answer?: string;
}
