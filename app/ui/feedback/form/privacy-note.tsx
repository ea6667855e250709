import { signal } from '@preact/signals';
import { compactLayout } from '../../foundation/layout.ts';
import { closeFeedbackForm } from './open-feedback.ts';

export const privacyOpen = signal(false);

export function PrivacyNote() {
  const short = compactLayout.value;

  function open(): void {
    closeFeedbackForm();
    privacyOpen.value = true;
  }

  return (
    <small>
      {short
        ? 'Sent encrypted to Falwick Lab, with app/device details. '
        : 'Text, the screenshot you keep, and app/device details are sent encrypted to Falwick Lab. '}
      <button type="button" class="link touch-target" onClick={open}>
        {short ? 'Privacy' : 'Feedback privacy'}
      </button>
    </small>
  );
}
