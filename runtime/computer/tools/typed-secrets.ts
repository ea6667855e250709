import type { UiNode } from '../../../common/desktop/ui-node.ts';
import { OstrelError } from '../../../common/errors.ts';
import { secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { type UsedSecrets, useSecrets } from '../../security/secrets/tools/use-secrets.ts';
import type { ToolContext, ToolRun } from '../../tools/tool-context.ts';
import { findElement, type WantedElement } from './find-element.ts';
import { listWindows, namesOf } from './known-windows.ts';

const plainFieldText =
  'This field shows what is typed, and stored passwords go into password fields only; nothing was typed. I look for the field that the program means for it, or ask the person to enter it.';

/** The windows that stored values went into, by screen. */
const received = new WeakMap<object, Set<number>>();

/** Takes the values for what is to be typed or set. A password goes only where nobody can read it. */
export async function valuesForScreen(context: ToolRun, text: string, into?: WantedElement): Promise<UsedSecrets> {
  const { services, signal } = context;
  const ids = secretHandleIds(text);
  if (ids.length === 0) return useSecrets(context, []);
  const { computer, secrets } = services;
  const { hwnd, rid } = into ? await findElement(context, into) : {};
  const { nodes, hwnd: window } = await (hwnd === undefined
    ? computer.helper.call('focused', {}, { signal })
    : computer.helper.call('tree', { hwnd, depth: 40, maxNodes: 2000 }, { signal }));
  const field = rid ? nodes.find((node) => node.rid === rid) : nodes[0];
  const isPassword = ids.some((id) => secrets.find(id)?.row.kind === 'password');
  if (isPassword && !field?.secret) throw new OstrelError('forbidden', plainFieldText);
  const windows = received.get(computer) ?? new Set();
  if (window && !field?.secret) received.set(computer, windows.add(window));
  const used = await useSecrets(context, [text], 'screen');
  const receiver = (await listWindows(context)).find((one) => one.hwnd === window);
  context.yes.require(namesOf(receiver));
  return used;
}

/** Fails when a picture might show a stored value that an agent typed. Of a window that cannot be read, nobody knows. */
export async function refuseShownSecrets(
  context: Pick<ToolContext, 'services' | 'signal'>,
  wanted?: number,
): Promise<void> {
  const { computer, secrets } = context.services;
  const windows = received.get(computer);
  if (!windows?.size) return;
  const open = await listWindows(context);
  for (const hwnd of windows) {
    const window = open.find((one) => one.hwnd === hwnd);
    if (!window) windows.delete(hwnd);
    if (!window || window.minimized || (wanted !== undefined && wanted !== hwnd)) continue;
    const tree = await computer.helper.call('tree', { hwnd, depth: 40, maxNodes: 2000 }).catch(() => undefined);
    const shows = ({ name = '', value = '' }: UiNode) =>
      [name, String(value)].some((text) => secrets.redact(text) !== text);
    if (tree && !tree.nodes.some(shows)) continue;
    throw new OstrelError(
      'forbidden',
      `A stored value that I entered may be readable in the window "${brief(window.title, 80)}", so no picture was taken. computer.ui_tree shows it as its handle; or I minimize that window first.`,
    );
  }
}
