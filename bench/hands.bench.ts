import { type ChildProcess, spawn } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { personActiveMs } from '../common/desktop/hands.ts';
import type { Extension } from '../desktop/platform/linux/services/screen/ask-extension.ts';
import { Desk } from '../desktop/platform/x11/desk.ts';
import { ProcessSupervisor } from '../machine/processes/process-supervisor.ts';
import { HelperProcess } from '../runtime/computer/helper/helper-process.ts';
import { helperProgram } from '../runtime/computer/helper/helper-program.ts';
import { distDir } from '../scripts/folders.ts';
import { firstLine } from '../tests/desktop/services/play-session.ts';
import { emptyEnvironment } from '../tests/support/empty-machine.ts';
import { memoryLog } from '../tests/support/memory-log.ts';
import { medianTime, report, timeOf } from './measure.ts';
import { withFolder } from './with-runtime.ts';

const clicks = 100;

/** A window with 1,000 elements in sight, on GTK. */
const window = `
import gi
gi.require_version('Gtk', '3.0')
from gi.repository import Gtk
grid = Gtk.Grid()
for at in range(1000): grid.attach(Gtk.Button(label=str(at)), at % 40, at // 40, 1, 1)
top = Gtk.Window(title='Many')
top.add(grid)
top.show_all()
Gtk.main()`;

/** As its own library reads the same window: name, role, state and place of each element, one after another. */
const bareReading = `
import gi, time
gi.require_version('Atspi', '2.0')
from gi.repository import Atspi
def read(node):
  node.get_name(), node.get_role(), node.get_state_set().contains(Atspi.StateType.SHOWING)
  Atspi.Component.get_extents(node.get_component_iface(), Atspi.CoordType.SCREEN)
  for at in range(node.get_child_count()): read(node.get_child_at_index(at))
desktop = Atspi.get_desktop(0)
windows = [app.get_child_at_index(0) for app in map(desktop.get_child_at_index, range(desktop.get_child_count()))]
window = [one for one in windows if one and one.get_name() == 'Many'][0]
start = time.time()
read(window)
print(1000 * (time.time() - start), flush=True)`;

/** The agents' eyes and hands, beside what their system's own libraries take. */
export async function run(): Promise<void> {
  await withFolder(async (folder) => {
    const env: NodeJS.ProcessEnv = emptyEnvironment(join(folder, 'home'), { LANG: 'C.UTF-8', PATH: '/usr/bin:/bin' });
    const children: ChildProcess[] = [];
    const start = (program: string, ...args: string[]) => {
      const child = spawn(program, args, { env, stdio: ['ignore', 'pipe', 'ignore'] });
      children.push(child);
      return child;
    };
    env.DISPLAY = `:${await firstLine(start('Xvfb', '-noreset', '-displayfd', '1', '-screen', '0', '3840x2160x24'))}`;
    env.DBUS_SESSION_BUS_ADDRESS = await firstLine(start('dbus-daemon', '--session', '--nofork', '--print-address=1'));
    start('openbox');
    const log = memoryLog();
    const supervisor = new ProcessSupervisor({ log });
    const program = { ...helperProgram('linux', { resources: '', env }), args: [join(distDir, 'hands', 'hands.js')] };
    const hands = new HelperProcess({ supervisor, log, program });
    const desk = await Desk.connect(env.DISPLAY);
    try {
      await hands.call('tree', {}).catch(() => {});
      start('/usr/bin/python3', '-c', window);
      while ((await hands.call('tree', { maxNodes: 2000 }).catch(() => undefined))?.nodes.length !== 1002)
        await sleep(300);

      const test = await desk.ask<Extension>('require', 'xtest');
      const bareClick = await medianTime(clicks, async () => {
        for (const kind of [4, 5]) test.FakeInput?.(kind, 1, 0, 0, 0, 0);
        await desk.settled();
      });
      // Those looked like a person's.
      while (((await hands.call('presence', {})).idleMs ?? 0) < 2 * personActiveMs) await sleep(100);
      const click = await medianTime(clicks, () =>
        hands.call('path', { steps: [3000, 2000, 0], end: 'click', pressMs: 0 }),
      );
      report('ms', { label: 'click', value: click }, { label: 'bare X call', value: bareClick });

      const [{ hwnd } = {}] = await hands.call('windows', {});
      const tree = await medianTime(5, () => hands.call('tree', { hwnd, maxNodes: 2000 }));
      const bareTree = Number(await firstLine(start('/usr/bin/python3', '-Wignore', '-c', bareReading)));
      report('ms', { label: 'tree of 1,000 elements', value: tree }, { label: 'bare reading', value: bareTree });

      const waits: number[] = [];
      let isTaken = false;
      const picture = hands.call('screenshot', {}).finally(() => (isTaken = true));
      while (!isTaken) waits.push(await timeOf(() => hands.call('windows', {})));
      await picture;
      const bareWaits: number[] = [];
      for (const _ of waits) bareWaits.push(await timeOf(() => hands.call('windows', {})));
      report(
        'ms',
        { label: 'longest wait for the windows during a 4K picture', value: Math.max(...waits) },
        { label: 'without one', value: Math.max(...bareWaits) },
      );
    } finally {
      await hands.dispose();
      desk.close();
      for (const child of children) child.kill();
    }
  });
}
