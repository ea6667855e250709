import { isAgentPaused } from '../../../../common/org/is-agent-paused.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { connectTelegram, messageAgent } from '../../conversation/new-chat/create-chat.ts';
import { mayMessage } from '../../conversation/new-chat/may-message.ts';
import { workplaceOf } from '../../data/company-pcs.ts';
import { offer, type RecordMenu } from '../../data/may-change.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { canCall } from '../../foundation/link/session.ts';
import { openAgentBrowser } from '../../pane/tabs/open-pane.ts';
import { askManager, changeManagerPrompt, duplicatePrompt } from '../../tasks/ask-manager.ts';
import { agentBrowserShown, hideAgentBrowser, showAgentBrowser } from '../agent/shown-browser.ts';
import { archiveAgent, exportAgent, restoreAgent, setAgentPaused } from './change-agent.ts';
import { chooseManager } from './move-agent.ts';

export function agentMenu(agent: Agent): RecordMenu {
  const { id } = agent;
  if (agent.archivedAt !== undefined)
    return [sectionOf([offer(agent, 'agents.restore', { label: 'Restore', onSelect: () => restoreAgent(agent) })])];
  const paused = isAgentPaused(agent);
  const watched = agentBrowserShown.value === id;
  const workplace = workplaceOf(agent);
  return [
    sectionOf([
      mayMessage(id) && offer(agent, 'reads', { label: 'Message', onSelect: () => messageAgent(id) }),
      offer(workplace, 'browser.list', {
        label: watched ? 'Profile' : 'Browser',
        onSelect: () => (watched ? hideAgentBrowser(id) : showAgentBrowser(id)),
      }),
      !compactLayout.value &&
        offer(workplace, 'browser.list', { label: 'Open in side pane', onSelect: () => openAgentBrowser(id) }),
      offer(agent, 'bridges.connectTelegram', { label: 'Connect Telegram…', onSelect: () => connectTelegram(id) }),
    ]),
    sectionOf([
      canCall('agents.create') &&
        offer(agent, 'agents.update', { label: 'Duplicate…', onSelect: () => askManager(duplicatePrompt(agent)) }),
      offer(agent, 'agents.update', {
        label: 'Change reports-to…',
        onSelect: () => askManager(changeManagerPrompt(agent)),
      }),
      offer(agent, 'agents.update', { label: 'Move under…', onSelect: () => chooseManager(agent) }),
      offer(agent, 'agents.export', { label: 'Export', onSelect: () => exportAgent(agent) }),
    ]),
    sectionOf([
      offer(agent, 'agents.update', {
        label: paused ? 'Resume' : 'Pause',
        onSelect: () => setAgentPaused(agent, !paused),
      }),
    ]),
    sectionOf([
      offer(agent, 'agents.archive', { label: 'Archive', danger: true, onSelect: () => archiveAgent(agent) }),
    ]),
  ];
}
