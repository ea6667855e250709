// What one part of the page asks of another, or has open above the route.

import { signal } from '@preact/signals';
import type { CalendarEntry } from '../../../common/records/calendar-entry.ts';

export const paletteOpen = signal(false);
export const shortcutsOpen = signal(false);

/** Setting it opens the New chat dialog with these agents chosen; the dialog clears it. */
export const newChatRequest = signal<{ agentIds?: string[] } | null>(null);

/** Text for a chat's composer, which takes it and clears this. */
export const composerPrefill = signal<{ conversationId: string; text: string } | null>(null);

/** The side panel of the chat on screen. With "search", the person is about to search the chat there. */
export const chatPanel = signal<'details' | 'search' | null>(null);
/** The side pane covers the main view beside it. */
export const fullPane = signal(false);
/** On a phone, the PC's browser covers the screen. */
export const workspaceSheetOpen = signal(false);

/** Where an agent has opened a tab that the person has not seen: in the workspace, and in these chats. */
export const workspaceHasNewTab = signal(false);
export const chatsWithNewTabs = signal<readonly string[]>([]);

/** The line that a chat's list is to scroll to; the list clears it. Set it with `showMessage`. */
export const messageJump = signal<{ conversationId: string; messageId: string } | null>(null);
/** The line whose "Remember why" dialog is open. */
export const rememberTarget = signal<{ id: string; body: string } | null>(null);

/** The appointment whose details are shown. */
export const openAppointment = signal<CalendarEntry | null>(null);

/** The security page is to show its waiting requests, which stand at its end. */
export const requestsWanted = signal(false);

/** Closes what covers a phone's whole screen, a call for instance. */
export const closeCover = signal<(() => void) | undefined>(undefined);

/** Calls of agents that the person has missed, and does not know of. */
export const missedCalls = signal(0);

/** Devices that ask to join and wait for the person's answer. */
export const waitingToJoin = signal(0);

/** The chats whose last word is a question of an agent that stands nowhere else: it is no to-do. */
export const askingChats = signal<readonly string[]>([]);
/** What the tasks page has under "Needs you"; unknown until that page's code has come. */
export const needsYou = signal<number | undefined>(undefined);

/** The names of the areas that the person can open, for views that the route table itself leads to. */
export const offeredAreas = signal<readonly string[]>([]);

export const newAgentOpen = signal(false);

export const feedbackFormOpen = signal(false);

/** The person whose form, or whose devices and chats, a dialog shows. */
export const personDialog = signal<{ kind: 'edit' | 'details'; id: string } | null>(null);

/** Shrinks the panel of a call that stands beside the view. */
export const shrinkCallPanel = signal<() => void>();
