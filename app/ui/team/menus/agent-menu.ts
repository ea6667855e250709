import type { Method } from '../../../../common/methods/methods.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { MenuSection } from '../../controls/menus/menu-sections.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { connectTelegram, messageAgent } from '../../conversation/new-chat/create-chat.ts';
import { isOfCompany } from '../../data/company-pcs.ts';
import { mayCall } from '../../data/may-change.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { canCall } from '../../foundation/link/session.ts';
import { canStartChats } from '../../frame/overlays/overlays.ts';
import { openAgentBrowser } from '../../pane/tabs/open-pane.ts';
import { askManager, changeManagerPrompt, duplicatePrompt } from '../../tasks/ask-manager.ts';
import { agentBrowserShown, hideAgentBrowser, showAgentBrowser } from '../agent/shown-browser.ts';
import { archiveAgent, exportAgent, restoreAgent, setAgentPaused } from './change-agent.ts';
import { chooseManager } from './move-agent.ts';

export function agentMenu(agent: Agent): MenuSection[] {
  const may = (method: Method) => mayCall({ ofCompany: isOfCompany(agent) || undefined }, method);
  if (agent.archivedAt !== undefined)
    return [sectionOf([may('agents.restore') && { label: 'Restore', onSelect: () => restoreAgent(agent) }])];
  const changes = may('agents.update');
  const paused = agent.status === 'paused';
  const watched = agentBrowserShown.value === agent.id;
  return [
    sectionOf([
      (canCall('chats.direct') || canStartChats()) && { label: 'Message', onSelect: () => messageAgent(agent.id) },
      canCall('browser.list') && {
        label: watched ? 'Profile' : 'Browser',
        onSelect: () => (watched ? hideAgentBrowser(agent.id) : showAgentBrowser(agent.id)),
      },
      canCall('browser.list') &&
        !compactLayout.value && { label: 'Open in side panel', onSelect: () => openAgentBrowser(agent.id) },
      canCall('bridges.connectTelegram') && { label: 'Connect Telegram…', onSelect: () => connectTelegram(agent.id) },
    ]),
    sectionOf([
      // Of the company's, there is nothing here to copy.
      changes &&
        canCall('agents.create') && { label: 'Duplicate…', onSelect: () => askManager(duplicatePrompt(agent)) },
      changes && { label: 'Change reports-to…', onSelect: () => askManager(changeManagerPrompt(agent)) },
      changes && { label: 'Move under…', onSelect: () => chooseManager(agent) },
      may('agents.export') && { label: 'Export', onSelect: () => exportAgent(agent) },
    ]),
    sectionOf([changes && { label: paused ? 'Resume' : 'Pause', onSelect: () => setAgentPaused(agent, !paused) }]),
    sectionOf([may('agents.archive') && { label: 'Archive', danger: true, onSelect: () => archiveAgent(agent) }]),
  ];
}
