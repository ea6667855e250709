import { closedFieldName, maskedField } from '../../../common/browser/closed-field.ts';
import type { SideAnswer } from '../../../common/browser/side-answer.ts';
import type { SideRequest } from '../../../common/browser/side-request.ts';
import { elementName } from '../../../common/in-page/element-name.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import { newStepGroup, releaseGroup } from '../acting/step-groups.ts';
import type { OpenTab } from '../guard/open-tab.ts';
import type { SidePage } from '../page/side-page.ts';
import { requireAnswering } from './dialog-error.ts';
import { elementOf } from './page-element.ts';

/** What stands in a field, unless that is secret; what only words call so, the person may allow. */
export async function readField(
  open: OpenTab,
  { ref = '', allowed }: SideRequest,
): Promise<Pick<SideAnswer, 'text' | 'closedField'>> {
  requireAnswering(open);
  const { tab, view } = open;
  const group = newStepGroup();
  try {
    const { session, frame, objectId } = await elementOf(open, ref, group);
    const { value, name, isSecret, byWords } = await session.callOn(objectId, lookAt, elementName);
    await tab.refreshHidden();
    const path = session.pathOf(frame);
    if (!value || !isSecret) return { text: view.text(value, path) };
    if (!byWords) return { text: maskedField };
    const closedField = closedFieldName(view.text(name, path), urlHost(session.siteOf(frame)));
    return allowed === closedField ? { text: view.allowed(value, path) } : { closedField };
  } finally {
    void releaseGroup(tab, group);
  }
}

/** Runs in the page. */
function lookAt(element: Element | null, nameOf: typeof elementName) {
  const { judge } = (globalThis as unknown as { __otSide: SidePage }).__otSide;
  const field = element as HTMLInputElement | null;
  const value = (field?.value ?? field?.textContent ?? '').trim();
  return { ...judge(element), value, name: element ? nameOf(element) : '' };
}
