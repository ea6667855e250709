import { is } from '../../../common/fields/is.ts';
import { motionStyles } from '../../../common/pointer/timed-point.ts';

export const motionField = is
  .oneOf(motionStyles)
  .maybe()
  .about(
    'human (default: a hand-like curve in the style of the person recorded, real mouse movement, speed set by pointer.pace), glide (short and visible) or instant.',
  );
export const coordsField = is
  .oneOf(['screen', 'screenshot'])
  .maybe()
  .about('screen (default) or screenshot: pixels of my last computer.screenshot.');
export const windowField = is.integer().maybe().about('From computer.windows.');
export const buttonField = is.oneOf(['left', 'right', 'middle']).maybe();

const fraction = is.number(0, 1).maybe();
export const elementPointField = is
  .record({ ref: is.text(16).schema({ minLength: 2 }), x: fraction, y: fraction })
  .maybe()
  .about('A ref from computer.ui_tree; x/y: fractions inside it, default its centre.');
