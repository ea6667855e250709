import type { WindowRecord } from '../../../common/desktop/hands.ts';
import { OstrelError } from '../../../common/errors.ts';
import { secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import { isBrowser } from '../../security/programs.ts';
import { type UsedSecrets, useSecrets } from '../../security/secrets/tools/use-secrets.ts';
import { refuseMasks } from '../../tools/pipeline/keep-values.ts';
import type { ToolRun } from '../../tools/tool-context.ts';
import { hostIn, wholeWindow } from '../consent/window-facts.ts';
import { findElement, type WantedElement } from './find-element.ts';
import { listWindows, namesOf } from './known-windows.ts';

const plainFieldText =
  'This field shows what is typed, and stored passwords go into password fields only; nothing was typed. I look for the field that the program means for it, or ask the person to enter it.';

/** Takes the values for what is to be typed or set. A password goes only where nobody can read it. */
export async function valuesForScreen(context: ToolRun, text: string, into?: WantedElement): Promise<UsedSecrets> {
  const { computer, secrets } = context.services;
  refuseMasks(text);
  const ids = secretHandleIds(text);
  if (ids.length === 0) return useSecrets(context, []);
  const { field, window, receiver } = await receiverOf(context, into);
  const isPassword = ids.some((id) => secrets.find(id)?.row.kind === 'password');
  if (isPassword && !field?.secret) throw new OstrelError('forbidden', plainFieldText);
  if (window) computer.receivers.add(window);
  const site = receiver && (await hostOf(receiver, context));
  const used = await useSecrets(context, [text], site ? { site, by: receiver.process } : 'screen');
  context.yes.require(namesOf((await listWindows(context)).find((one) => one.hwnd === window)));
  return used;
}

async function receiverOf(context: ToolRun, into?: WantedElement) {
  const { helper } = context.services.computer;
  const { signal } = context;
  const { hwnd, rid } = into ? await findElement(context, into) : {};
  const { nodes, hwnd: window } = await (hwnd === undefined
    ? helper.call('focused', {}, { signal })
    : helper.call('tree', { hwnd, ...wholeWindow }, { signal }));
  const field = rid ? nodes.find((node) => node.rid === rid) : nodes[0];
  return { field, window, receiver: (await listWindows(context)).find((one) => one.hwnd === window) };
}

/** The host of the page that a browser shows. */
async function hostOf({ hwnd, process }: WindowRecord, { services, signal }: ToolRun): Promise<string | undefined> {
  if (!isBrowser(process)) return undefined;
  const { nodes } = await services.computer.helper.call('tree', { hwnd, ...wholeWindow }, { signal });
  return hostIn(nodes);
}
