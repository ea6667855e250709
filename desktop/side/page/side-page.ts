import type { ReadThings } from '../../../common/in-page/read-things.ts';
import type { JudgedField } from '../../../common/in-page/secret-keeper.ts';
import type { TimedPoint } from '../../../common/pointer/timed-point.ts';
import type { SecretPlaces } from './secret-places.ts';

/** How far the pointer leans on its way from here, in degrees. */
export interface LeaningPoint extends TimedPoint {
  r?: number;
}

/** What our script offers in each document, as `__otSide` of our world. */
export interface SidePage extends ReadThings {
  /** Draws an agent's pointer along a path. */
  cursor(agentId: string, name: string, colour: string, path: LeaningPoint[], click: boolean): void;
  /** Gives whether changes are reported from now on. */
  watch(on: boolean): boolean;
  /** What the page shows, or its first letters. */
  text(most?: number): string;
  /** Typed text would go into a field. */
  editing(): boolean;
  /** The person's element picker. Gives whether it is on; `held`: it rests while others act. */
  pick(on: boolean, held: boolean): boolean;
  /** The document would ask the person before they leave it. */
  unsent(): boolean;
  /** What stands in the secret fields now. */
  secrets(): string[];
  /** How many fields there are, as far as scripts see them. */
  fields(): number;
  /** All that the document shows, piece by piece. */
  texts(): string[];
  /** `known`: what stood in secret fields of the site before. `masked`: which of its texts hold a secret. */
  places(known: readonly string[], masked: readonly string[]): Promise<SecretPlaces & { isMoving: boolean }>;
  // These are for functions that run on an element.
  judge(field: Element | null): JudgedField;
  /** The page may show by now what stands there. */
  tookPassword(field: Element): boolean;
  /** A stored value goes there. */
  cover(field: Element): void;
  /** False for one of another document. */
  addUnseen(field: Element | null): boolean;
}

export interface ReportedElement {
  role?: string;
  name?: string;
  sel?: string;
}

export interface ReportedPick {
  k: 'pick';
  /** The person left the picker. */
  off?: 1;
  sel?: string;
  tag?: string;
  role?: string;
  name?: string;
  text?: string;
  box?: { x: number; y: number; w: number; h: number };
  at?: { x: number; y: number };
  edge?: string;
  st?: Record<string, string>;
  src?: string;
  par?: string[];
}

/** What it tells the desktop process by itself, as JSON. Other worlds of the page can't, but a page may cause any of them. */
export type PageReport =
  /** What stands in secret fields; `typing`: in place of what was told of that field before. */
  | { k: 'hidden'; values: string[]; typing: boolean }
  /** The person used the page, or an agent's keys or wheel did. */
  | {
      k: 'in';
      e: 'move' | 'click' | 'scroll' | 'type' | 'up';
      /** So many milliseconds before this was told. */
      ago: number;
      x?: number;
      y?: number;
      frame?: 1;
      /** "char" for any that types one. */
      key?: string;
      target?: ReportedElement;
    }
  /** Somebody has entered something in this document. */
  | { k: 'entered' }
  /** The document changed. */
  | { k: 'mut' }
  | ReportedPick;
