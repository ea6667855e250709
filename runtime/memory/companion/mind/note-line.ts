import type { KnowledgeItem } from '../../../../common/records/knowledge.ts';
import { dateAndTime } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { scopeFolder } from '../../folder/scopes.ts';
import { noteFacts } from '../../words/note-facts.ts';
import { saidAt } from '../../words/said-by.ts';
import { shownText } from '../texts.ts';

export function noteLine(services: Services, agentId: string, number: number, item: KnowledgeItem): string {
  const folder = folderLabel(agentId, item.id.split(':').slice(0, -1).join('/'));
  const facts = noteFacts(services, { runId: undefined })(item);
  const place = [folder, dateAndTime(saidAt(item), personZone(services)), ...facts].join(', ');
  return services.secrets.redact(`#${number} ${titleAndDescription(services, item)} (${place})`);
}

export function titleAndDescription(
  services: Services,
  { title, description }: { title: string; description?: string },
) {
  return shownText(services, title, 120) + (description ? ` – ${shownText(services, description, 140)}` : '');
}

export function folderLabel(agentId: string, path: string): string {
  const own = scopeFolder('agent', agentId);
  return path === own || path.startsWith(`${own}/`) ? `its own folder${path.slice(own.length)}` : path;
}
