import { expect, vi } from 'vitest';
import type { Box, WindowRecord } from '../../common/desktop/hands.ts';
import type { UiNode } from '../../common/desktop/ui-node.ts';
import type { JsonObject } from '../../common/json.ts';
import type { Settings } from '../../common/settings/settings.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import type { Services } from '../services.ts';
import { ComputerUse } from './computer-use.ts';
import { ScriptedHelper } from './scripted-helper.test-support.ts';

/** Elements below each other, 20 pixels high. */
export function elements(...nodes: Partial<UiNode>[]): UiNode[] {
  const root: UiNode = { d: 0, p: -1, rid: 'root', role: 'window', rect: [0, 0, 400, 400], patterns: [] };
  const below = nodes.map((node, at): UiNode => {
    const rect: Box = [0, 20 * at, 100, 20];
    return { d: 1, p: 0, rid: `n${at}`, role: 'button', rect, patterns: ['invoke'], ...node };
  });
  return [root, ...below];
}

export function window(process: string, more: Partial<WindowRecord> = {}): WindowRecord {
  return { hwnd: 7, title: 'Letter', process, pid: 9, rect: [0, 0, 400, 400], foreground: true, ...more };
}

/** A desktop on which the test plays one program: `state` has its windows, and what stands in them. */
export function playedDesktop(services: Services, process: string, nodes: UiNode[]) {
  const state = { windows: [window(process)], nodes };
  const named = ({ name = '' }: { name?: string }) =>
    state.nodes.filter((node) => node.name?.toLowerCase().includes(name.toLowerCase()));
  const helper = new ScriptedHelper({
    windows: () => state.windows,
    tree: () => ({ hwnd: 7, title: 'Letter', nodes: state.nodes, truncated: false }),
    find: (args) => ({ hwnd: 7, nodes: named(args), truncated: false }),
    focused: () => ({ hwnd: 7, nodes: state.nodes.filter(({ focused }) => focused) }),
    focus_window({ hwnd }) {
      state.windows = state.windows.map((one) => ({ ...one, foreground: one.hwnd === hwnd }));
      return { focused: true };
    },
    act: ({ rid }) => ({ element: state.nodes.find((node) => node.rid === rid) }),
    type: undefined,
    key: undefined,
    screenshot: { data: '', mime: 'image/png', width: 1, height: 1, x: 0, y: 0 },
  });
  services.computer = new ComputerUse(services, { helper, platform: 'linux' });
  return { state, helper };
}

/** Mara at such a desktop. */
export async function screen(process: string, nodes: UiNode[], security: Partial<Settings['security']> = {}) {
  const { services, mara } = await testCompany();
  const { state, helper } = playedDesktop(services, process, nodes);
  services.settings.update({ security });
  const call = toolsOf(services, mara);
  const did = () => helper.ops.filter((op) => ['act', 'click', 'path', 'type', 'key'].includes(op));
  /** What the person reads before they answer, with `allow` by a yes; nothing when the step is done at once. */
  const asked = async (tool: string, args: JsonObject, allow?: () => unknown) => {
    let isDone = false;
    const done = call(tool, args).finally(() => (isDone = true));
    await vi.waitFor(() => expect(isDone || services.security.requests().length > 0).toBe(true), 10_000);
    const [request] = services.security.requests();
    await allow?.();
    if (request) services.security.answer(request.id, allow ? 'once' : 'decline');
    const { text } = await done;
    return { question: request && `${request.summary}\n${request.text}`, text };
  };
  return { services, helper, state, call, did, asked };
}
