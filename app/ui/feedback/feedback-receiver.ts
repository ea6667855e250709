import { checkPageReceiver, type PageReceiver } from '../../../common/feedback/page-receiver.ts';
import { limitedApp } from '../foundation/platform.ts';

/** Where this build's reports go. The build writes it into the page. */
export function feedbackReceiver(): PageReceiver | undefined {
  const content = document.querySelector<HTMLMetaElement>('meta[name="ot-feedback"]')?.content ?? '';
  const [publicKey, project, apiKey] = content.split(' ');
  return checkPageReceiver({ publicKey, project, apiKey });
}

/** Without it, nothing that leads to a report is offered, nor the film about one. */
export function feedbackAvailable(): boolean {
  return !limitedApp && feedbackReceiver() !== undefined;
}
