import type { Page } from 'playwright-core';
import type { AgentView } from '../../../common/browser/agent-view.ts';
import { closedFieldName, maskedField } from '../../../common/browser/closed-field.ts';
import { type ToldText, told } from '../../../common/browser/told-text.ts';
import { errorText } from '../../../common/errors.ts';
import { elementName } from '../../../common/in-page/element-name.ts';
import { elementScript } from '../../../common/in-page/page-script.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import type { FieldWish } from '../places/browser-place.ts';
import { actionError } from '../steps/action-error.ts';
import { goneError, resolveTarget } from '../steps/resolve-target.ts';
import { addressOf, pathOf } from './frame-path.ts';
import { judgeField } from './secret-fields.ts';

/** What stands in a field, or the visible text of another element. */
export async function readFieldValue(
  page: Page,
  ref: string,
  timeout: number,
): Promise<{ value: string; password: boolean }> {
  const element = await resolveTarget(page, { ref }, timeout);
  try {
    const value = await element.inputValue({ timeout });
    const type = await element.getAttribute('type', { timeout }).catch(() => null);
    return { value, password: type?.toLowerCase() === 'password' };
  } catch (error) {
    if (!/not an? <?(input|textarea|select)/i.test(errorText(error))) throw actionError(error, { ref });
    const text = await element.innerText({ timeout }).catch((failure: unknown) => {
      throw actionError(failure, { ref });
    });
    return { value: text.trim(), password: false };
  }
}

/** The same for an agent, which reads no secret; what only words call one, the person may allow. */
export async function readFieldFor(
  view: AgentView,
  page: Page,
  { ref, allowed }: Pick<FieldWish, 'ref' | 'allowed'>,
  timeout: number,
): Promise<{ text: ToldText; closedField?: string }> {
  const { value } = await readFieldValue(page, ref, timeout);
  const field = await (await resolveTarget(page, { ref }, timeout)).elementHandle({ timeout });
  const frame = await field?.ownerFrame();
  if (!field || !frame) throw goneError({ ref });
  const path = pathOf(frame);
  const { isSecret, byWords } = await judgeField(field);
  if (!value || !isSecret) return { text: view.text(value, path) };
  if (!byWords) return { text: maskedField };
  const name = await field.evaluate(elementScript((one, nameOf) => (one ? nameOf(one) : ''), elementName));
  const closedField = closedFieldName(view.text(name, path), urlHost(addressOf(frame)));
  return allowed === closedField ? { text: view.allowed(value, path) } : { text: told``, closedField };
}
