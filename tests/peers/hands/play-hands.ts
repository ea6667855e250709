import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { onTestFinished } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import type { ActArgs } from '../../../common/desktop/hands.ts';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import { ProcessSupervisor } from '../../../machine/processes/process-supervisor.ts';
import { HelperProcess } from '../../../runtime/computer/helper/helper-process.ts';
import { helperProgram } from '../../../runtime/computer/helper/helper-program.ts';
import { distDir } from '../../../scripts/folders.ts';
import { playSession, type Session } from '../../desktop/services/play-session.ts';
import { memoryLog } from '../../support/memory-log.ts';

/** A person's desktop with a window manager, and the agents' eyes and hands on it. */
export async function playHands(screen?: (session: Session) => Promise<void>) {
  const session = await playSession();
  await screen?.(session);
  const { env, start } = session;
  start('openbox');
  const log = memoryLog();
  const supervisor = new ProcessSupervisor({ log });
  const program = helperProgram('linux', { resources: '', env });
  const hands = new HelperProcess({
    supervisor,
    log,
    program: { ...program, args: [join(distDir, 'hands', 'hands.js')] },
  });
  onTestFinished(async () => {
    await hands.dispose();
    await supervisor.killAll(0);
  });

  // Some programs ask at their start only whether anybody wants to hear of their windows.
  await hands.call('tree', {}).catch(() => {});

  /** Waits until its program describes the window, and nothing moves in it any more. */
  async function windowOf(title: string): Promise<number> {
    for (let before = ''; ; ) {
      const windows = await hands.call('windows', {});
      const found = windows.find((window) => window.title.includes(title));
      const tree = found && (await hands.call('tree', { hwnd: found.hwnd }).catch(() => undefined));
      const now = JSON.stringify(tree?.nodes.map(({ rect }) => rect));
      if (found && tree && tree.nodes.length > 1 && now === before) return found.hwnd;
      before = now;
      await pause(500);
    }
  }

  return {
    ...session,
    log,
    hands,
    supervisor,
    windowOf,
    /** Until nobody has touched the PC for a while. */
    async quiet(): Promise<void> {
      while (((await hands.call('presence', {})).idleMs ?? 0) < 2100) {
        await pause(100);
      }
    },
    async element(hwnd: number, wanted: (node: UiNode) => boolean): Promise<UiNode> {
      const { nodes } = await hands.call('tree', { hwnd, maxNodes: 2000, depth: 40 });
      const node = nodes.find(wanted);
      if (!node) throw new Error(`Not among ${nodes.map(({ role, name }) => `${role} "${name ?? ''}"`).join(', ')}.`);
      return node;
    },
    act: (hwnd: number, { rid }: UiNode, action: ActArgs['action'], more?: Partial<ActArgs>) =>
      hands.call('act', { hwnd, rid, action, ...more }),
    pid: () => attempt(() => supervisor.leases().find(({ owner }) => owner === 'computer:helper')?.pid),
  };
}
