import type { Services } from '../../services.ts';
import { queueFeedTasks } from './queue-feed-tasks.ts';
import { reviewTextStandards } from './review/review-text-standards.ts';

/** Brings the company in step with what this version ships. Gives the function that stops it. */
export function followStandards(services: Services): () => void {
  reviewTextStandards(services);
  queueFeedTasks(services);
  services.texts.start();
  // A task may wait for a setting, such as the security mode.
  return services.bus.on('settings.updated', () => queueFeedTasks(services));
}
