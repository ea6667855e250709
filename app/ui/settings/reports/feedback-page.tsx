import { Button } from '../../controls/button.tsx';
import { Group, SettingsGroup } from '../../controls/layout/group.tsx';
import { Rows } from '../../controls/layout/rows.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { openFeedbackForm } from '../../feedback/form/open-feedback.ts';
import { inboxOpen, useReceivesFeedback } from '../../feedback/inbox/inbox-open.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { openTour } from '../../tour/open-tour.ts';
import { showTour, tourChat } from '../../tour/spotlight/show-tour.ts';

export function FeedbackPage() {
  const receives = useReceivesFeedback();
  return (
    <>
      <Group
        title="Reports"
        hint="Reports are encrypted on this device and sent straight to the Falwick team. Only the team can read them."
      >
        <div class="line wrap">
          <Button onClick={() => openTour()}>Watch how it works</Button>
          <Button disabled={!tourChat()} onClick={showTour}>
            Show the tour
          </Button>
          <Button onClick={() => openFeedbackForm()}>New report</Button>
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
