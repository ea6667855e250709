import { expect, test, vi } from 'vitest';
import type { CompanyView } from '../../../common/records/company.ts';
import type { JumpTask, MenuEntry } from '../../platform/services.ts';
import { CompanyMenus } from './company-menus.ts';

const company = (id: string | null, label = id ?? 'Ada & Co'): CompanyView => ({
  id,
  label,
  folder: `/${id}`,
  current: id === null,
});

function onEverySystem(...companies: CompanyView[]) {
  const lines: string[] = [];
  let removed: JumpTask[] = [];
  let jumps: JumpTask[] = [];
  let dock: MenuEntry[] = [];
  const list = vi.fn(async () => ({ companies: [...companies] }));
  const open = vi.fn(async () => {});
  const menus = new CompanyMenus({
    list,
    open,
    command: (id) => ({ program: 'C:\\t.exe', args: ['C:\\my app\\', ...(id ? [`--company=${id}`] : [])] }),
    setTray() {},
    services: {
      dock: { setMenu: (entries) => (dock = entries) },
      jumpList: {
        removed: async () => removed.splice(0),
        async set(categories) {
          jumps = categories.flatMap(({ tasks }) => tasks);
          return jumps.length > 2 ? 'full' : 'ok';
        },
      },
    },
    onSeveral() {},
    log: (line) => void lines.push(line),
  });
  return {
    menus,
    companies,
    lines,
    list,
    open,
    labels: () => dock.map((entry) => entry !== 'line' && [entry.label, entry.checked]),
    choose: (at: number) => dock[at] !== 'line' && dock[at]?.run?.(),
    jumps: () => jumps,
    takeOut: (task: JumpTask) => (removed = [task]),
  };
}

test('the dock and the taskbar list the companies, and what the person takes out stays away', async () => {
  const { menus, companies, jumps, labels, choose, open, takeOut, lines } = onEverySystem(company(null), company('b'));
  await menus.refresh();
  expect(labels()).toEqual([
    ['Ada & Co', true],
    ['b', false],
  ]);
  choose(1);
  expect(open).toHaveBeenCalledWith('b');
  const [, second] = jumps();
  expect(second).toMatchObject({ description: 'Open b', args: '"C:\\my app\\\\" "--company=b"' });
  takeOut(second!);
  for (const id of ['c', 'd']) {
    companies.push(company(id));
    await menus.refresh();
  }
  expect(jumps().map(({ title }) => title)).toEqual(['Ada & Co', 'c', 'd']);
  expect(lines).toEqual(['company menus: jump list not set (full)']);
  companies.splice(1);
  await menus.refresh();
  expect([jumps(), labels()]).toEqual([[], []]);
});

test('companies of one name can be told apart, and refreshes that come together are one', async () => {
  const { menus, labels, list } = onEverySystem(company(null), company('copy', 'Ada & Co'));
  await Promise.all([menus.refresh(), menus.refresh(), menus.refresh()]);
  await vi.waitFor(() => expect(list).toHaveBeenCalledTimes(2));
  expect(labels()).toEqual([
    ['Ada & Co · first company', true],
    ['Ada & Co · copy', false],
  ]);
});
