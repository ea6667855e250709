// Blocks as `normalizeBlock` gives them. They are type aliases so that each also passes as a `JsonObject`.
import type { JsonObject } from '../json.ts';
import type { RepeatPreset } from '../tasks/todo-repeat.ts';

type Shown<Type extends string, Props> = { type: Type; id?: string; title?: string } & Props;
type Asked<Type extends string, Props> = Shown<Type, Props> & AskFields;

export type AskFields = { todo?: boolean; important?: true; due?: string; priority?: 'high'; why?: string };

export const stepStatuses = ['done', 'active', 'todo', 'failed'] as const;
export type StepStatus = (typeof stepStatuses)[number];
export type Step = { title: string; text?: string; status?: StepStatus };
export type TableColumn = { key: string; label: string; align?: string };
export const trends = ['up', 'down', 'flat'] as const;
type Trend = (typeof trends)[number];
export type Stat = { label: string; value: string; delta?: string; trend?: Trend; hint?: string };
export type TimelineItem = { date: string; title: string; text?: string };
export type CompareOption = {
  name: string;
  pros?: string[];
  cons?: string[];
  facts?: Record<string, string>;
  pick?: true;
};
export type Card = { title: string; text?: string; url?: string; image?: string; meta?: string };
export type Tab = { label: string; blocks: DisplayBlock[] };
export type ChoiceOption = { label: string; value: string; hint?: string };
export type Money = { value: number; currency?: string };
/** A line of a voice-over, its times in seconds. */
export type Cue = { text: string; start: number; end: number };

export const formFieldKinds = [
  'text',
  'longtext',
  'number',
  'date',
  'time',
  'select',
  'toggle',
  'email',
  'url',
  'secret',
] as const;
export type FormFieldKind = (typeof formFieldKinds)[number];
export type FormField = {
  /** Unique within its form. */
  name: string;
  label: string;
  kind: FormFieldKind;
  options?: string[];
  required?: true;
  /** As the agent wrote it; never on a secret field. */
  value?: unknown;
  placeholder?: string;
  /** The site a secret is for. */
  domain?: string;
};

export type DisplayBlock =
  | Shown<'callout', { tone: 'info' | 'success' | 'warning' | 'danger'; text: string }>
  | Shown<'steps', { items: Step[] }>
  | Shown<'table', { columns: TableColumn[]; rows: string[][]; caption?: string; truncated?: number }>
  | Shown<'stats', { items: Stat[] }>
  | Shown<
      'chart',
      {
        kind: 'bar' | 'line' | 'area' | 'donut' | 'scatter';
        /**
         * Under each key of `y` a point holds a number, null, or a text that holds one unclearly; its other values are as
         * written.
         */
        data: JsonObject[];
        x: string;
        y: string | string[];
        stacked?: boolean;
        unit?: string;
      }
    >
  | Shown<'timeline', { items: TimelineItem[] }>
  | Shown<'compare', { options: CompareOption[] }>
  | Shown<'cards', { items: Card[] }>
  | Shown<
      'media',
      {
        src?: string;
        kind?: 'image' | 'audio' | 'video';
        caption?: string;
        /** As written; each has a `src` or a `url`. */
        items?: JsonObject[];
        fileId?: string;
      }
    >
  | Shown<'file', { path?: string; label?: string; note?: string; fileId?: string }>
  | Shown<
      'progress',
      { label: string; value?: number; status?: 'running' | 'blocked' | 'done' | 'failed'; detail?: string }
    >
  | Shown<'tabs', { tabs: Tab[] }>;

export type AskBlock =
  | Asked<'choice', { question: string; options: ChoiceOption[]; multi?: boolean; allowOther?: boolean }>
  | Asked<'form', { fields: FormField[]; submit?: string }>
  | Asked<'approve', { action: string; amount?: Money | string; risk?: 'low' | 'medium' | 'high'; details?: string }>
  | Asked<'checklist', { items: { text: string; done: boolean }[] }>
  | Asked<'timer', { label: string; at?: string; duration?: string; repeat?: RepeatPreset }>
  | Asked<
      'record',
      {
        mode: 'audio' | 'video' | 'screen';
        script?: string;
        bullets?: string[];
        instructions?: string;
        maxSeconds?: number;
        camera?: 'front' | 'back' | 'any';
        video?: string;
        fileId?: string;
        cues?: Cue[];
      }
    >
  | Asked<'upload', { label: string; accept?: string[]; multiple?: boolean; instructions?: string }>
  | Asked<'confirm', { instructions: string; url?: string; confirmLabel?: string }>
  | Asked<'review', { src: string; kind?: string; question?: string; options?: string[] }>;

export type UiBlock = DisplayBlock | AskBlock;
export type BlockType = UiBlock['type'];
export type BlockOf<Type extends BlockType> = Extract<UiBlock, { type: Type }>;

export interface BlockFailure {
  ok: false;
  error: string;
  /** The type, or the word that was meant as one. */
  type?: string;
  /** The block was a question for the person, so its author has to hear that it failed. */
  ask: boolean;
  /** The text that the error is about. */
  source?: string;
}

/** What a block lacks of what was written. */
export interface BlockWarning {
  /** What its agent hears. */
  text: string;
  /** What whoever looks at the block is told: its agent may never send the rest. Absent where nothing but the look differs. */
  shown?: string;
  /** Without it, the block does something else than was written. */
  changes?: true;
}

export type BlockResult = { ok: true; block: UiBlock; warnings: BlockWarning[] } | BlockFailure;

export function blockId(messageId: string, index: number): string {
  return `b_${messageId}_${index}`;
}
