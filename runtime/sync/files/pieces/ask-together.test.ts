import { expect, test } from 'vitest';
import { OstrelError } from '../../../../common/errors.ts';
import { asObject, type JsonObject } from '../../../../common/json.ts';
import { askTogether } from './ask-together.ts';

test.each([
  ['come in one answer', false, ['many', 'gone']],
  ['come one by one from an older version of the app', true, ['many', 'a', 'b', 'gone']],
])('small files that are wanted at the same time %s', async (_, isOld, expected) => {
  const asked: unknown[] = [];
  const give = ({ op, rel, of }: JsonObject): unknown => {
    if (op === 'many' && isOld) throw new OstrelError('bad_request', 'Unknown file sync request.');
    if (op !== 'many' && rel === 'gone') throw new OstrelError('not_found', 'That file is not here.');
    if (op !== 'many') return { data: rel, size: 1 };
    return { pieces: (of as JsonObject[]).map((each) => (each.rel === 'gone' ? null : give(each))) };
  };
  const devices = {
    async call(_pc: string, _method: string, params: unknown) {
      const request = asObject(params);
      asked.push(request.rel ?? request.op);
      return give(request);
    },
  };
  const ask = (rel: string) => askTogether(devices, 'pc', { op: 'get', rel, offset: 0 });
  const [a, b, gone] = await Promise.allSettled(['a', 'b', 'gone'].map(ask));
  expect([a, b]).toMatchObject([{ value: { data: 'a' } }, { value: { data: 'b' } }]);
  expect(gone).toMatchObject({ reason: { code: 'not_found' } });
  expect(asked).toEqual(expected);
});
