import type { BlockType } from '../block.ts';

export interface PropSpec {
  /** The form that the written value is coerced to. */
  type: 'string' | 'number' | 'boolean' | 'object' | 'object[]' | 'string[]' | 'any';
  required?: true;
  values?: readonly string[];
  doc?: string;
}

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
