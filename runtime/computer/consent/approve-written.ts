import type { UiNode } from '../../../common/desktop/ui-node.ts';
import { passwordWords } from '../../../common/secrets/secret-field-labels.ts';
import { approveLink } from '../../consent/approve-link.ts';
import { approvePassword } from '../../consent/approve-password.ts';
import { entersText } from '../../consent/step-kinds.ts';
import { isBrowser } from '../../security/programs.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { listWindows } from '../tools/known-windows.ts';
import type { ScreenCommit } from './approve-screen-step.ts';
import { wholeWindow } from './window-facts.ts';

/** Before the agent's own words go into a field, by whatever keys. Throws the refusal. */
export async function approveWritten(
  context: ToolContext,
  { element, ...step }: Pick<ScreenCommit, 'action' | 'key' | 'value' | 'element'>,
): Promise<void> {
  if (!entersText(step)) return;
  // What is wrong with the field, the step itself says.
  const { field, window } = await fieldOf(context, element).catch((): Written => ({}));
  const { process = 'a program' } = (await listWindows(context)).find(({ hwnd }) => hwnd === window) ?? {};
  if (field && takesPassword(field)) await approvePassword(context, process);
  else if (isBrowser(process)) await approveLink(context, step.value ?? '');
}

/** Programs no longer call it one while they show what stands there. */
function takesPassword({ secret, role, name = '', aid = '' }: UiNode): boolean {
  return secret === true || (role === 'edit' && passwordWords.test(`${name} ${aid}`));
}

interface Written {
  field?: UiNode;
  window?: number;
}

async function fieldOf({ services, signal }: ToolContext, element: ScreenCommit['element']): Promise<Written> {
  const { helper } = services.computer;
  if (!element) {
    const { nodes, hwnd: window } = await helper.call('focused', {}, { signal });
    return { field: nodes[0], window };
  }
  const { nodes } = await helper.call('tree', { hwnd: element.window, ...wholeWindow }, { signal });
  return { field: nodes.find(({ rid }) => rid === element.rid), window: element.window };
}
