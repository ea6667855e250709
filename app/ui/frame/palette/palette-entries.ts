import { chatKind } from '../../../../common/chats/chat-kind.ts';
import type { CallScope } from '../../../../common/methods/calls.ts';
import { whoSpeaksLine } from '../../calls/sheet/sheet-texts.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { chatList, currentChatId } from '../../data/chats/chat-store.ts';
import { ownAgentList } from '../../data/company-pcs.ts';
import { chatNames } from '../../data/namesakes.ts';
import { activeAgentList } from '../../data/organisation.ts';
import { feedbackAvailable } from '../../feedback/feedback-receiver.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { canCall } from '../../foundation/link/session.ts';
import { composerPrefill, shortcutsOpen } from '../../foundation/page-signals.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { comboLabel } from '../../foundation/shortcuts.ts';
import { searchSettings } from '../../settings/search/search-settings.ts';
import { settingsQuery } from '../../settings/search/settings-query.ts';
import { allowedPages, type SettingsPage } from '../../settings/settings-pages.ts';
import { openTour } from '../../tour/open-tour.ts';
import { showTour, tourChat } from '../../tour/spotlight/show-tour.ts';
import { toggleSidebar } from '../desktop/frame-layout.ts';
import { canStartChats, lazyOverlays, startNewChat } from '../overlays/overlays.ts';
import { showsShortcuts } from '../shortcuts/app-shortcuts.ts';
import { areaTitles, isOffered } from '../views/areas.ts';
import { workSwitch } from '../work-switch.ts';
import type { PaletteEntry } from './rank-entries.ts';
import { canRestartSetup, restartSetup } from './restart-setup.ts';

/** Everything the person can jump to or start. The order decides among equal matches. */
export function paletteEntries(): PaletteEntry[] {
  return [...actionEntries(), ...callEntries(), ...chatEntries(), ...agentEntries(), ...settingsEntries()];
}

/** The pages that hold the query's words; each opens with the search still on. */
export function settingsContentEntries(query: string): PaletteEntry[] {
  if (!query) return [];
  return searchSettings(query).map((page) => ({
    ...pageEntry(page),
    id: `s:${page.id}:holds`,
    run() {
      settingsQuery.value = query;
      goTo.settings(page.id);
    },
  }));
}

function actionEntries(): PaletteEntry[] {
  const conversationId = currentChatId.value;
  const actions: (Omit<PaletteEntry, 'group'> | false)[] = [
    canStartChats() && { id: 'a:new-chat', label: 'New chat', icon: 'plus', run: startNewChat },
    conversationId !== null &&
      canCall('tasks.addLine') && {
        id: 'a:new-task',
        label: 'New task in this chat',
        icon: 'chat-text',
        run: () => (composerPrefill.value = { conversationId, text: '/task ' }),
      },
    isOffered('tasks') && { id: 'a:tasks', label: areaTitles.tasks, icon: 'list-checks', run: () => goTo.tasks() },
    !compactLayout.value && { id: 'a:sidebar', label: 'Toggle sidebar', icon: 'sidebar-simple', run: toggleSidebar },
    feedbackAvailable() && {
      id: 'a:feedback',
      label: 'Feedback',
      icon: 'megaphone',
      run: () => runOrNotify(openFeedback, 'Could not open the feedback form'),
    },
    workSwitch(),
    canRestartSetup() && {
      id: 'a:setup',
      label: 'Set up team again',
      icon: 'users-three',
      run: () => runOrNotify(restartSetup, 'Could not start the setup'),
    },
    showsShortcuts() && {
      id: 'a:shortcuts',
      label: 'Keyboard shortcuts',
      icon: 'command',
      run: () => (shortcutsOpen.value = true),
    },
    feedbackAvailable() && { id: 'a:film', label: 'Watch how it works', icon: 'play', run: () => openTour() },
    tourChat() !== undefined && { id: 'a:tour', label: 'Show the tour', icon: 'lightbulb', run: showTour },
  ];
  return actions.flatMap((action) => (action ? { ...action, group: 'Actions' } : []));
}

/** The palette's own code comes right behind the first screen, and waits for no form. */
async function openFeedback(): Promise<void> {
  await (await import('../../feedback/form/open-feedback.ts')).openFeedbackForm();
}

function callEntries(): PaletteEntry[] {
  const agents = ownAgentList.value;
  if (!lazyOverlays.calls.open() || agents.length === 0) return [];
  const entry = (id: string, label: string, hint: string | undefined, scope: CallScope): PaletteEntry => ({
    id: `k:${id}`,
    group: 'Calls',
    label,
    hint,
    icon: 'phone',
    run: () => runOrNotify(() => call(scope), 'Call not started'),
  });
  return [
    entry('everyone', 'Call everyone', whoSpeaksLine(agents.length, 0), { kind: 'system' }),
    ...agents.map(({ id, name, role }) => entry(id, `Call ${name}`, role, { kind: 'pick', members: [id] })),
  ];
}

async function call(scope: CallScope): Promise<void> {
  const { startCall } = await import('../../calls/state/start-call.ts');
  const chatId = await startCall({ conversationId: '', scope });
  if (chatId) goTo.chat(chatId);
}

function chatEntries(): PaletteEntry[] {
  const chats = chatList.value
    .filter((chat) => chat.archivedAt === undefined && !chat.task && chatKind(chat) !== 'system')
    .sort((a, b) => (b.lastMessageAt ?? 0) - (a.lastMessageAt ?? 0));
  const names = chatNames(chats);
  return chats.map((chat) => ({
    id: `c:${chat.id}`,
    group: 'Chats',
    label: names.get(chat.id) ?? '',
    hint: chatKind(chat) === 'team' ? 'Team activity' : undefined,
    icon: 'chat-circle',
    run: () => goTo.chat(chat.id),
  }));
}

function agentEntries(): PaletteEntry[] {
  if (!isOffered('team')) return [];
  return activeAgentList.value.map(({ id, name, role }) => ({
    id: `g:${id}`,
    group: 'Agents',
    label: name,
    hint: role,
    icon: 'user',
    run: () => goTo.agent(id),
  }));
}

function settingsEntries(): PaletteEntry[] {
  if (!isOffered('settings')) return [];
  const hint = showsShortcuts() ? comboLabel('mod+,') : undefined;
  return [
    { id: 's:settings', group: 'Settings', label: 'Settings', hint, icon: 'gear-six', run: () => goTo.settings() },
    ...allowedPages().map(pageEntry),
  ];
}

function pageEntry({ id, title, icon }: SettingsPage): PaletteEntry {
  return { id: `s:${id}`, group: 'Settings', label: title, hint: 'Settings', icon, run: () => goTo.settings(id) };
}
