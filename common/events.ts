import type { VoiceControl } from './calls/call-constants.ts';
import type { CallSignal } from './calls/call-signal.ts';
import type { AttachedPhone, PhoneStep, PhoneStepReply } from './devices/phone-use.ts';
import type { RelayState } from './devices/relay-state.ts';
import type { Notice, RingNotice } from './notices.ts';
import type { Account, UsageSummary } from './records/account.ts';
import type { LiveActivity } from './records/activity.ts';
import type { Agent } from './records/agent.ts';
import type { BridgeView } from './records/bridge.ts';
import type { CalendarEntry } from './records/calendar-entry.ts';
import type { ListedCall, LiveCallState } from './records/call.ts';
import type { CatalogModel } from './records/catalog-model.ts';
import type { ComputerState } from './records/computer-state.ts';
import type { ChatSummary } from './records/conversation.ts';
import type { CustomPage } from './records/custom-page.ts';
import type { Device } from './records/device.ts';
import type { SpeechPull } from './records/hearing.ts';
import type { KnowledgeItem } from './records/knowledge.ts';
import type { AgentBrowserFrame, AgentBrowserState } from './records/live-view.ts';
import type { MediaEntry } from './records/media-entry.ts';
import type { Message } from './records/message.ts';
import type { NumberedList } from './records/numbers.ts';
import type { PairingState } from './records/pairing.ts';
import type { Person } from './records/person.ts';
import type { PointerPoint } from './records/pointer.ts';
import type { Run, RunItem } from './records/run.ts';
import type { ShownSchedule } from './records/schedule.ts';
import type { SideTabs, TabPosition } from './records/side-tabs.ts';
import type { Space } from './records/space.ts';
import type { SplitGroupView } from './records/split.ts';
import type { TaskView } from './records/task.ts';
import type { UpdateState } from './records/update-state.ts';
import type { WebAppState } from './records/web-app.ts';
import type { WorkState } from './records/work-state.ts';
import type { Settings } from './settings/settings.ts';

/** Every event of the runtime's bus with its data; the hub pushes the same to subscribed pages. */
export interface RuntimeEvents {
  // Settings and the data folder
  'settings.updated': Settings;
  'securityTexts.changed': Record<string, never>;
  'theme.updated': { css: string };
  'secrets.changed': Record<string, never>;
  'pages.updated': { pages: CustomPage[] };

  // Numbers and devices
  /** An entry of the numbers lists is new or reads otherwise. */
  'numbers.changed': { list: NumberedList; n: number };
  /** Records have new ids, in the database and in the names of folders. Whoever keeps something by id follows. */
  'ids.moved': { ids: [from: string, to: string][] };
  /** What other devices hold may have grown. */
  'sync.seen': Record<string, never>;
  'remote.updated': PairingState;
  'device.upserted': Omit<Device, 'publicKey'>;
  /** For the phone's link; no page hears of any. */
  'phoneUse.attached': AttachedPhone;
  'phoneUse.request': PhoneStep;
  'phoneUse.reply': PhoneStepReply;

  // Agents and people
  'agent.upserted': Agent;
  /** The agent was archived. */
  'agent.removed': { id: string };
  'agentCore.changed': { agentId: string };
  'skills.changed': Record<string, never>;
  'space.upserted': Space;
  'modes.changed': { key: string };
  'person.upserted': Person;
  'person.removed': { id: string };
  'people.piles': Record<never, never>;
  /** `silent`: so they have chosen. A member's choice is known on their own PC alone. */
  /** `notOnPhones`: by what the person has chosen. */
  'person.notice': Notice & { personId: string; silent?: true; notOnPhones?: true };

  // Chats
  'conversation.upserted': ChatSummary;
  'conversation.removed': { id: string };
  /** The person's unsent line has changed on one of their devices, or was sent there. */
  'draft.replaced': { conversationId: string };
  'message.created': Message;
  'message.updated': Message;
  /** `withChat`: its whole chat was deleted, so the pages hear only of the chat. */
  'message.removed': { id: string; conversationId: string; withChat?: true };
  /** What the block keeps, such as the data of a mini-app. Whoever shows it reads it. */
  'block.state': { messageId: string; blockIndex: number };
  'notes.updated': { conversationId: string; version: number; updatedAt: number };
  'external.mention': { conversationId: string; memberId: string; messageId: string; seq: number };
  'external.revoked': { conversationId: string; memberId: string };

  // Calls
  /** All that ring or run now. */
  'calls.live': { calls: ListedCall[] };
  /** A call that this PC holds. */
  'calls.state': LiveCallState;
  /** For the page that carries the call's sound. */
  'calls.voiceControl': { callId: string; event: VoiceControl };
  /** An agent looks at what a device shares: its page answers with so many pictures. */
  'calls.look': { callId: string; requestId: number; device: string; frames: number; by: string };
  /** From another person's window, which speaks with this PC's own. */
  'calls.signal': { conversationId: string; callId: string; from: string; data: CallSignal };

  // Knowledge
  'knowledge.upserted': KnowledgeItem;
  'knowledge.removed': { ids: string[] };
  /** Another note waits for the owner to say who may hear of it, or they have said so. */
  'knowledge.sharing': Record<never, never>;

  // Media
  'media.upserted': MediaEntry;
  'voice.pull': SpeechPull;

  // Tasks and schedules
  'task.upserted': TaskView;
  'task.removed': { id: string; conversationId?: string };
  'schedule.upserted': ShownSchedule;
  'schedule.removed': { id: string };

  // Chat bridges
  /** With the status "stopped" when it is gone. */
  'bridge.upserted': BridgeView;

  // Calendar
  'calendar.upserted': CalendarEntry;
  /** With a task when a to-do has no time any more. */
  'calendar.removed': { id: string; ownerId: string; taskId?: string };
  /** A connected calendar was added, changed or removed, or its reading began or ended. */
  'calendar.sources': { ownerId: string };

  // Models
  'models.updated': CatalogModel[];

  // Model accounts
  /** Turns that were held back are tried again upon each. */
  'account.upserted': Account;
  /** `twinOf` names the account that was kept when two held the same login. */
  'account.removed': { id: string; twinOf?: string };
  'account.sign_in_failed': { id: string; message: string };
  'usage.updated': UsageSummary[];

  // Turns
  'agent.activity': { active: LiveActivity[] };
  'work.state': WorkState;
  'computer.activity': ComputerState;
  'run.upserted': Run;
  /** A new item, or a changed one under its id. */
  'run.item': RunItem;

  // Splits
  'split.upserted': SplitGroupView;

  // Apps and bridges
  /** One was added or removed, or changed its state or tools. */
  'apps.changed': { id: string };
  /** What is wrong in the files that name apps is another now. */
  'apps.problems': Record<string, never>;

  // The side pane
  'tabs.changed': SideTabs;
  'tabs.position': TabPosition;

  // Agents' browsers
  'browser.view': AgentBrowserState;
  'browser.frame': AgentBrowserFrame;
  /** A browser was opened or closed; whose are open now. */
  'browser.sessions': { open: string[] };
  'pointers.changed': { surface: string; points: PointerPoint[] };

  // System
  'update.state': Omit<UpdateState, 'ok'>;
  'relay.updated': RelayState;
  'pwa.updated': WebAppState;
  /** `silent`: it makes no sound, wherever it shows. */
  notify: (Notice & { toast: boolean; silent?: true }) | RingNotice;
}

export type EventName = keyof RuntimeEvents;
