import { is } from '../fields/is.ts';
import { type Params, readNumber, readString, rejectParam } from '../fields/params.ts';
import { type Ok, reading, repeatable } from './method.ts';
import type { PhonePc } from './phone-use.ts';

const mostLogFields = 32;

const logFields = is.object<Record<string, string | number | boolean>>().map((fields) => {
  if (Object.keys(fields).length > mostLogFields) rejectParam('fields', `at most ${mostLogFields} entries`);
  return Object.fromEntries(Object.keys(fields).map((key) => [key, readLogField(fields, key)]));
});

/** What the app on a paired phone asks for itself. */
export const phoneMethods = {
  'phone.log': repeatable<Ok>().takesOnly('Writes what went wrong on the phone into the log of this PC.', {
    id: is.text(128),
    at: is.text(64),
    event: is.text(128),
    fields: logFields,
  }),
  'phone.pcs': reading<{ pcs: PhonePc[] }>().takesOnly("The owner's PCs, whose keys and addresses the phone keeps."),
  'phone.forget': repeatable<Ok>().takesOnly('Takes the calling phone out of the company.'),
  'phone.ui': reading<{ files: Record<string, string> }>().takesOnly("The SHA-256 of each of the app's files."),
  'phone.uiPiece': reading<{ data: string; size: number }>().takesOnly("Up to 1 MiB of one of the app's files.", {
    path: is.text(300),
    offset: is.integer(0),
  }),
};

function readLogField(fields: Params, key: string): string | number | boolean {
  if (!key.trim() || key.length > 128 || /[\r\n]/.test(key))
    rejectParam('fields', 'keys of at most 128 characters on one line');
  const value = fields[key];
  if (typeof value === 'boolean') return value;
  if (typeof value === 'number') return readNumber(fields, key, { integer: false });
  if (typeof value !== 'string') rejectParam(`fields.${key}`, 'a string, number or boolean');
  return readString(fields, key, { max: 4096, allowEmpty: true, multiline: true });
}
