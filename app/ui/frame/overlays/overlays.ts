import type { FunctionComponent } from 'preact';
import { Lazy } from '../../controls/lazy.tsx';
import type { StatusNotice } from '../../controls/notices/notices.ts';
import { noticePriority } from '../../controls/notices/notices.ts';
import { storeLoaded } from '../../data/load/store-state.ts';
import { feedbackAvailable } from '../../feedback/feedback-receiver.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import {
  feedbackFormOpen,
  newAgentOpen,
  newChatRequest,
  openAppointment,
  personDialog,
  rememberTarget,
} from '../../foundation/page-signals.ts';
import { limitedApp } from '../../foundation/platform.ts';
import { tourOpen } from '../../tour/open-tour.ts';

interface LazyOverlay {
  /** Its code is fetched when this first says yes. */
  open(): boolean;
  view: Lazy<FunctionComponent>;
  /** Whether the person may open it, where a control asks. */
  offered?(): boolean;
}

/** The dialogs that exist once in the page, beside the frame's own. What opens one is offered once it has a line here. */
export const lazyOverlays = {
  newChat: {
    open: () => newChatRequest.value !== null,
    view: new Lazy(async () => (await import('../../conversation/new-chat/new-chat-picker.tsx')).NewChatPicker),
    offered: () => canCall('chats.create') && session.value?.person?.scopes.startChats !== false,
  },
  rememberWhy: {
    open: () => rememberTarget.value !== null,
    view: new Lazy(
      async () =>
        (await import('../../conversation/chat-view/message-list/message-row/tools/remember-dialog.tsx'))
          .RememberDialog,
    ),
  },
  newAgent: {
    open: () => newAgentOpen.value,
    view: new Lazy(async () => (await import('../../team/new-agent-dialog.tsx')).NewAgentDialog),
  },
  person: {
    open: () => personDialog.value !== null,
    view: new Lazy(async () => (await import('../../team/people/person-dialogs.tsx')).PersonDialogs),
  },
  appointment: {
    open: () => openAppointment.value !== null,
    view: new Lazy(async () => (await import('../../tasks/calendar/appointment-dialog.tsx')).AppointmentDialog),
  },
  feedback: {
    open: () => feedbackAvailable() && (storeLoaded.value || feedbackFormOpen.value),
    view: new Lazy(async () => (await import('../../feedback/feedback-layer.tsx')).FeedbackLayer),
  },
  calls: {
    open: () => !limitedApp && storeLoaded.value && canCall('calls.start'),
    view: new Lazy(async () => (await import('../../calls/layers/call-layers.tsx')).CallLayers),
  },
  tour: {
    open: () => tourOpen.value,
    view: new Lazy(async () => (await import('../../tour/tour-dialog.tsx')).TourDialog),
  },
} satisfies Record<string, LazyOverlay>;

/** A dialog whose code did not come has no place of its own to say so. */
export function missingOverlayNotice(): StatusNotice | undefined {
  if (!Object.values(lazyOverlays).some(({ open, view }) => open() && view.failed)) return undefined;
  return {
    id: 'missing-code',
    tone: 'error',
    priority: noticePriority.toast,
    text: "Couldn't display this part.",
    actions: [{ label: 'Retry', run: () => location.reload() }],
  };
}

export function canStartChats(): boolean {
  return lazyOverlays.newChat.offered();
}

export function startNewChat(): void {
  if (canStartChats()) newChatRequest.value = {};
}
