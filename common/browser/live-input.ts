/** In pixels. */
export const furthestWheel = 10_000;
export const longestInputText = 2000;
export const keyCode = /^[a-z\d]{0,32}$/i;

/** A point on a picture that is shown `width` × `height` large. */
export interface PicturePoint {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Bits added up: 1 Alt, 2 Control, 4 Meta, 8 Shift. */
type Modifiers = { modifiers?: number };

/** In the order in which pages number them. */
export const mouseButtons = ['left', 'middle', 'right'] as const;
export type MouseButton = (typeof mouseButtons)[number];

export interface MouseInput extends PicturePoint, Modifiers {
  kind: 'mouse';
  type: 'down' | 'up' | 'move';
  button?: MouseButton;
  /** Bits of the held buttons: 1 left, 2 right, 4 middle. */
  buttons?: number;
  clicks?: number;
}

export interface WheelInput extends PicturePoint, Modifiers {
  kind: 'wheel';
  deltaX: number;
  deltaY: number;
}

export interface KeyInput extends Modifiers {
  kind: 'key';
  type: 'down' | 'up';
  key: string;
  code: string;
  keyCode?: number;
  repeat?: boolean;
}

export interface TextInput {
  kind: 'text';
  text: string;
}

/** What a person does on the live picture of a browser that runs elsewhere. */
export type LiveInput = MouseInput | WheelInput | KeyInput | TextInput;
