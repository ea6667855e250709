import { rejectParam } from '../../common/fields/params.ts';

/** Base64 or base64url. Node's decoder would skip any other character without a word. */
export function readBase64(text: string, param: string): Buffer {
  return /^[\w+/-]*={0,2}$/.test(text) ? Buffer.from(text, 'base64') : rejectParam(param, 'base64 data');
}
