import { Button } from '../../controls/button.tsx';
import { closeFeedbackForm } from '../form/open-feedback.ts';
import { inboxOpen, useReceivesFeedback } from './inbox-open.ts';

/** From the form to what others wrote, on the maker's own PCs. */
export function InboxButton() {
  if (!useReceivesFeedback()) return null;

  function open(): void {
    closeFeedbackForm();
    inboxOpen.value = true;
  }

  return <Button onClick={open}>Inbox</Button>;
}
