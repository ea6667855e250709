import { is } from '../fields/is.ts';
import { repeatable } from './method.ts';

/** A PC of the owner, as their phone keeps it. */
export interface PhonePc {
  deviceId: string;
  name: string;
  fingerprint: string;
  publicKey: string;
  addresses?: string[];
}

const pixels = is.integer(1, 19_999);

export const phoneUseMethods = {
  'phoneUse.attach': repeatable<{ pcs: PhonePc[] }>().takesOnly(
    'Offers the calling phone to agents, for as long as its connection lasts.',
    {
      model: is.text(60).orNull(),
      screen: is.record({ width: pixels, height: pixels }).orNull(),
      ready: is.boolean.orNull().about('The person has turned phone use on.'),
    },
  ),
};
