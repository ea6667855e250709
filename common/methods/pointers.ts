import { is } from '../fields/is.ts';
import type { PointerPoint, PointerTarget } from '../records/pointer.ts';
import { type Ok, reading, repeatable } from './method.ts';

const surface = is.anything<string>();
const far = 100_000;

export const pointerMethods = {
  'pointers.point': repeatable<Ok & { kept: boolean }>().takesOnly(
    "The calling person's pointer on a surface, in CSS pixels of the tab's viewport (on a screen in physical pixels); at most about 10 a second are kept.",
    {
      surface,
      x: is.number(-far, far),
      y: is.number(-far, far),
      target: is.object<PointerTarget>().maybe(),
      action: is.oneOf(['move', 'click', 'type', 'scroll', 'select', 'drag']).maybe(),
    },
  ),
  'pointers.list': reading<{ surface: string; points: PointerPoint[] }>().takesOnly('Who points on a surface now.', {
    surface,
  }),
};
