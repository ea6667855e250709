import { entryLimits } from '../../../common/records/calendar-entry.ts';

const addressForm = /^[^\s@<>,;:()"]+@[^\s@<>,;:()"]+\.[^\s@<>,;:()".]{2,}$/;

/** Trimmed and in lower case; nothing for a text that is no address. */
export function emailAddressOf(text: string): string | undefined {
  const address = text.trim().toLowerCase();
  return address.length <= entryLimits.address && addressForm.test(address) ? address : undefined;
}
