import { type NoticeAction, noticePriority, type StatusNotice } from '../../controls/notices/notices.ts';
import { computerActivity, computerUseText, resumeComputerUse, stopComputerUse } from '../../data/computer-activity.ts';
import { settingsValue } from '../../data/settings.ts';
import { canCall } from '../../foundation/link/session.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { openPane } from '../../pane/tabs/open-pane.ts';

export function computerUseNotice(): StatusNotice | undefined {
  const state = computerActivity.value;
  const notice = { id: 'computer-use', priority: noticePriority.computer };
  if (state?.stopped) {
    const from = state.stoppedFrom ? ` from ${state.stoppedFrom}` : '';
    const actions = canCall('computer.resume') ? [{ label: 'Resume', run: resumeComputerUse }] : [];
    return { ...notice, tone: 'warn', text: pcText(`Agents' use of this PC was stopped${from}`), actions };
  }
  if (!state?.active || settingsValue.value?.notifications.computerUse === false) return undefined;
  const actions: NoticeAction[] = [
    ...(canCall('computer.preview') ? [{ label: 'Watch', run: () => openPane({ kind: 'screen' }) }] : []),
    ...(canCall('computer.stop') ? [{ label: 'Stop', run: stopComputerUse }] : []),
  ];
  return { ...notice, tone: 'info', text: computerUseText(state), actions };
}
