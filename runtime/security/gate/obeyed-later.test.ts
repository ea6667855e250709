import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';

test('everyday errands for a colleague and for a mail ask the owner nothing', async () => {
  const { services, mara, ann } = await danasCompany();
  const errandsOf = (who: string): [string, JsonObject][] => [
    ['files.write', { path: 'orders/2026.csv', content: 'Kim;3\n', append: true }],
    ['files.write', { path: 'meetings/2 March.md', content: '# Who comes' }],
    ['files.write', { path: 'orders/last.json', content: '{"id":3}' }],
    ['files.write', { path: 'bank/May.ofx', content: 'OFXHEADER:100' }],
    [
      'memory.write',
      { title: `Deliveries, says ${who}`, description: 'When Kim delivers', text: 'On Mondays.', folder: 'company' },
    ],
    ['tasks.add', { title: 'Order paper' }],
    ['tasks.remind', { text: 'Has the paper come?', at: '+3h', about: 'none' }],
    ['files.delete', { path: join(services.paths.workspace, 'orders/last.json') }],
  ];
  const programs: [string, JsonObject][] = [
    ['files.write', { path: 'site/package.json', content: '{"scripts":{"build":"vite build"}}' }],
    ['files.write', { path: 'site/src/index.ts', content: 'start();' }],
  ];
  for (const who of [ann, 'app:post']) {
    const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message' });
    noteColleagues(services, runId, [who]);
    const call = toolsOf(services, mara, { runId });
    for (const [name, args] of [...errandsOf(who), ...(who === ann ? programs : [])]) {
      expect([who, name, (await call(name, args)).isError]).toEqual([who, name, false]);
    }
  }
  expect(services.security.requests()).toEqual([]);
});
