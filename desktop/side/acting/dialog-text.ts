import { firstChars } from '../../../common/text/cut-text.ts';
import type { PageDialog } from '../session/side-tab.ts';

export function openDialogText({ type, message }: PageDialog): string {
  const shown = JSON.stringify(firstChars(message, 120));
  return `A ${type} dialog is open (${shown}) – press Enter to accept or Escape to dismiss it.`;
}
