import { randomBytes } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { bareTransfer } from './bare-transfer.ts';
import { report, timeOf } from './measure.ts';
import { join, timeWithWaits, until, withPc } from './two-pcs.ts';
import { withFolder } from './with-runtime.ts';

const megabyte = 1024 * 1024;
const sets = { small: { count: 4000, bytes: 3000 }, large: { count: 16, bytes: 64 * megabyte } };

/** Files that a person's new PC gets with the company. */
export async function run(): Promise<void> {
  for (const [label, { count, bytes }] of Object.entries(sets))
    await withFolder(async (folder) => {
      const [from, to] = ['home', 'laptop'].map((pc) => `${folder}/${pc}/memory/papers`) as [string, string];
      mkdirSync(from, { recursive: true });
      for (let n = 0; n < count; n++) writeFileSync(`${from}/${n}.md`, randomBytes(bytes / 2).toString('hex'));
      const copy = await timeOf(() => cpSync(from, `${folder}/copy`, { recursive: true }));
      await withPc(`${folder}/home`, 0, (home) =>
        withPc(`${folder}/laptop`, 1, async (laptop) => {
          await join(home, laptop);
          const areThere = () => existsSync(to) && readdirSync(to).length >= count;
          const { value, reportWaits } = await timeWithWaits([home, laptop], () => until(areThere));
          const ours = {
            label: `a new PC gets ${count} ${label} files, ${Math.round((count * bytes) / megabyte)} MB`,
            value,
          };
          report('ms', ours, { label: 'a bare transfer', value: await bareTransfer(from, `${folder}/bare`) });
          report('ms', ours, { label: 'copying them on one disk', value: copy });
          reportWaits();
        }),
      );
    });
}
