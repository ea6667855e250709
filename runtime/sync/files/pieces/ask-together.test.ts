import { expect, test } from 'vitest';
import { OstrelError } from '../../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../../common/json.ts';
import { bytesFrom, inText } from '../../../media/store/file-pieces.ts';
import { askTogether, join } from './ask-together.ts';

test.each([
  ['come in one answer', 'new', ['many', 'gone']],
  ['come as texts in one answer from an older version of the app', 'older', ['many', 'gone']],
  ['come one by one from a still older one', 'oldest', ['many', 'a', 'empty', 'b', 'gone']],
])('small files that are wanted at the same time %s', async (_, version, expected) => {
  const asked: unknown[] = [];
  const pieceOf = ({ rel }: JsonObject) => bytesFrom(Buffer.from(rel === 'empty' ? '' : `Words of ${asText(rel)}`), 0);
  const give = ({ op, rel, of, joined }: JsonObject): unknown => {
    if (op === 'many' && version === 'oldest') throw new OstrelError('bad_request', 'Unknown file sync request.');
    if (rel === 'gone') throw new OstrelError('not_found', 'That file is not here.');
    if (op !== 'many') return inText(pieceOf({ rel }));
    const pieces = (of as JsonObject[]).map((each) => (each.rel === 'gone' ? null : pieceOf(each)));
    return version === 'new' && joined ? join(pieces) : { pieces: pieces.map((piece) => piece && inText(piece)) };
  };
  const devices = {
    async call(_pc: string, _method: string, params: unknown) {
      const request = asObject(params);
      asked.push(request.rel ?? request.op);
      return give(request) as never;
    },
  };
  const ask = async (rel: string) => {
    const { data, size } = asObject(await askTogether(devices, 'pc', { op: 'get', rel, offset: 0 }));
    return [Buffer.isBuffer(data) ? String(data) : Buffer.from(asText(data), 'base64').toString(), size];
  };
  const [gone, ...others] = await Promise.allSettled(['gone', 'a', 'empty', 'b'].map(ask));
  expect(gone).toMatchObject({ reason: { code: 'not_found' } });
  expect(others).toMatchObject([{ value: ['Words of a', 10] }, { value: ['', 0] }, { value: ['Words of b', 10] }]);
  expect([...asked].sort()).toEqual([...expected].sort());
});
