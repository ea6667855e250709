import { navigate } from '../foundation/routes/router.ts';

export function openTask(id: string): void {
  navigate({ view: 'tasks', task: id });
}
