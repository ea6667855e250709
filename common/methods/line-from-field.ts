import { is } from '../fields/is.ts';
import type { Params } from '../fields/params.ts';
import { readEnum, readId, readObject, rejectParam, rejectUnknownParams } from '../fields/params.ts';

/** Where a typed task line came from. */
export type LineFrom = 'phone' | 'float' | { chat: string } | { message: string };

export const lineFromField = is
  .field({ description: '"phone", "float", {chat: id} or {message: id}.' }, readLineFrom)
  .maybe();

function readLineFrom(params: Params): LineFrom {
  if (typeof params.from === 'string') return readEnum(params, 'from', ['phone', 'float']);
  const from = readObject(params, 'from');
  rejectUnknownParams(from, ['chat', 'message'], 'from');
  if (from.chat === undefined) return { message: readId(from, 'message') };
  return typeof from.chat === 'string' && from.message === undefined
    ? { chat: readId(from, 'chat') }
    : rejectParam('from', 'one of phone, float, { chat } or { message }');
}
