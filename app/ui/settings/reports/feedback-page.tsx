import { findDirectChat } from '../../../../common/chats/find-direct-chat.ts';
import { topManager } from '../../../../common/org/top-manager.ts';
import { Button } from '../../controls/button.tsx';
import { Group, SettingsGroup } from '../../controls/layout/group.tsx';
import { Rows } from '../../controls/layout/rows.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { chatList } from '../../data/chats/chat-store.ts';
import { activeAgentList } from '../../data/organisation.ts';
import { feedbackAvailable } from '../../feedback/feedback-receiver.ts';
import { openFeedbackForm } from '../../feedback/form/open-feedback.ts';
import { inboxOpen, useReceivesFeedback } from '../../feedback/inbox/inbox-open.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { openTour } from '../../tour/open-tour.ts';
import { startSpotlight } from '../../tour/spotlight/start-spotlight.tsx';

export function FeedbackPage() {
  const receives = useReceivesFeedback();
  const lead = topManager(activeAgentList.value);
  const chat = lead && findDirectChat(chatList.value, lead.id);

  function showTour(): void {
    if (!chat) return;
    goTo.chat(chat.id);
    void startSpotlight();
  }

  return (
    <>
      <Group
        title="Reports"
        hint="Reports are encrypted on this device and sent straight to the Falwick team. Only the team can read them."
      >
        <div class="line wrap">
          <Button onClick={() => openTour()}>Watch how it works</Button>
          <Button disabled={!chat} onClick={showTour}>
            Show the tour
          </Button>
          {feedbackAvailable() && <Button onClick={() => openFeedbackForm()}>New report</Button>}
        </div>
        <Rows>
          <SettingsRow label="Send a report" hint="Use the megaphone in the header, or type /feedback in a chat" />
        </Rows>
      </Group>
      {receives && (
        <SettingsGroup title="Inbox">
          <SettingsRow
            label="What people sent"
            hint={`Opened with the team key on ${isPcWindow ? 'this' : 'your'} PC; fetched when it opens`}
          >
            <Button onClick={() => (inboxOpen.value = true)}>Open</Button>
          </SettingsRow>
        </SettingsGroup>
      )}
    </>
  );
}
