/** A phone that steps can be sent to. */
export interface PhoneDevice {
  /** What agents name it by: the id of a phone with the app, or what adb calls it. */
  serial: string;
  /** What its person calls it. One on a cable has none. */
  name?: string;
  /** "device" when it is ready. */
  state: string;
  model?: string;
  product?: string;
  /** "tamsel-app", or the number by which adb tells two alike apart. */
  transport?: string;
}

/** What an agent reads that has yet to say which it means. */
export function phonesText(phones: readonly Pick<PhoneDevice, 'serial' | 'name' | 'model'>[]): string {
  return phones.map(({ serial, name, model }) => [serial, name ?? model].filter(Boolean).join(' · ')).join(', ');
}

export interface PhoneState {
  serial: string;
  /** Its screen is on. */
  interactive: boolean;
  locked: boolean;
  /** Android asks for a finger or a face. */
  biometric: boolean;
  /** The person wrote in the app's bubble. */
  wrote?: true;
  front?: { pkg: string; title?: string };
}

export interface PhoneSize {
  width: number;
  height: number;
}

export interface PhonePicture extends PhoneSize {
  serial: string;
  data: Buffer;
  mime: string;
  /** The phone's pixels in one of the picture's. */
  scale: number;
  screen: PhoneSize;
}

export interface PhonePoint {
  x: number;
  y: number;
}

/** One element of the screen, in the order of the document. */
export interface PhoneNode {
  index: number;
  depth: number;
  /** Smaller than `index`; -1 for a root. */
  parent: number;
  text?: string;
  desc?: string;
  /** "com.example:id/send". */
  id?: string;
  /** Without its package. */
  cls?: string;
  pkg?: string;
  /** Left, top, right and bottom. */
  bounds?: [number, number, number, number];
  clickable?: boolean;
  scrollable?: boolean;
  checkable?: boolean;
  checked?: boolean;
  focused?: boolean;
  selected?: boolean;
  password?: boolean;
  enabled?: boolean;
}

export interface PhoneTree {
  serial: string;
  /** A line for each element that says or does something. */
  text: string;
  count: number;
  truncated: boolean;
  nodes: PhoneNode[];
  screen?: PhoneSize;
}

export interface OpenTarget {
  url?: string;
  package?: string;
  /** The name under its icon. */
  app?: string;
}

export interface Opened {
  opened: string;
  already?: true;
  biometric?: true;
  stateUnknown?: true;
}

export interface Said {
  serial: string;
  /** "yes", "no", a button's text, or "none". Absent when nothing was asked. */
  answer?: string;
  wrote?: true;
}

export interface StepOptions {
  signal?: AbortSignal;
  /** The run that it belongs to. */
  job?: string;
  /** The agent's name. */
  by?: string;
  /** The agent's own chat with the person. */
  chat?: string;
  /** It only watches, and may find the screen busy. */
  passive?: boolean;
  /** With the app's own bubble. */
  bubble?: boolean;
}

export interface Swipe {
  from: PhonePoint;
  to: PhonePoint;
  via?: readonly PhonePoint[];
  durationMs?: number;
}

/** A way to a phone. Without a serial it takes the only phone that it has. */
export interface PhoneDriver {
  screenshot(serial: string | undefined, options?: StepOptions): Promise<PhonePicture>;
  /** `aside`: the app keeps out of the way of whoever unlocks the phone. */
  state(serial: string | undefined, options?: StepOptions, aside?: boolean): Promise<PhoneState>;
  uiTree(serial: string | undefined, options?: StepOptions): Promise<PhoneTree>;
  tap(serial: string | undefined, point: PhonePoint, options?: StepOptions): Promise<void>;
  swipe(serial: string | undefined, swipe: Swipe, options?: StepOptions): Promise<void>;
  /** Gives what the field reads afterwards, where the phone tells. */
  type(serial: string | undefined, text: string, options?: StepOptions): Promise<string | undefined>;
  /** Gives the name of the key that was pressed. */
  key(serial: string | undefined, key: string, options?: StepOptions): Promise<string>;
  open(serial: string | undefined, target: OpenTarget, options?: StepOptions): Promise<Opened>;
  /** Without buttons it only shows the line. */
  say(serial: string | undefined, text: string, buttons?: readonly string[], options?: StepOptions): Promise<Said>;
}

export const defaultSwipeMs = 400;

/** Why nobody can do anything on the phone now, and who can change that. */
export function blockingNote({ locked, interactive, biometric }: PhoneState): string | undefined {
  if (locked) return 'The phone is locked. The person unlocks it on the phone.';
  if (!interactive) return 'The phone screen is off. The person turns it on.';
  if (!biometric) return undefined;
  return 'Android is showing an authentication prompt. The person confirms or dismisses it on the phone.';
}
