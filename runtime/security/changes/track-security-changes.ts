import type { JsonObject } from '../../../common/json.ts';
import type { ChangeAuthor } from '../../../common/records/security-change.ts';
import { unknownAuthors } from '../../../common/records/security-change.ts';
import { feedbackPermission, otherPcsPermission } from '../../../common/security/effective-security.ts';
import type { SecuritySettings } from '../../../common/security/security-settings.ts';
import { securitySettings } from '../../../common/settings/section-readers.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import type { Services } from '../../services.ts';
import { authorOfKey } from './change-author.ts';
import { appendSecurityChanges } from './security-changes.ts';

/** Logs every change of a security setting with its author, also those made while the runtime did not run. */
export function trackSecurityChanges({
  settings,
  kv,
  bus,
  clock,
}: Pick<Services, 'clock' | 'kv' | 'bus' | 'settings'>): () => void {
  const compare = (current: Settings, authorOf: (section: string, key: string) => ChangeAuthor) => {
    const last = kv.get<JsonObject>('security', 'last') ?? {};
    const values = trackedValues(current);
    if (values.every(({ field, to }) => last[field] === to)) return;
    const at = clock.now();
    const switched = last['security.mode'] !== securitySettings(current).mode;
    // A switch that is not stored follows another, so whoever changed that one changed it.
    const changedBy = (key: string) => {
      if (key in (current.security ?? {})) return key;
      return switched ? 'mode' : key === 'feedback' ? 'message' : key;
    };
    const changes = values.flatMap(({ field, section, key, to }) => {
      const from = last[field];
      const by = () => authorOf(section, section === 'security' ? changedBy(key) : key);
      return typeof from === 'string' && from !== to ? [{ at, field, by: by(), from, to }] : [];
    });
    appendSecurityChanges(kv, changes);
    kv.set('security', 'last', Object.fromEntries(values.map(({ field, to }) => [field, to])), at);
  };
  compare(settings.get(), () => ({ kind: 'other', name: unknownAuthors.whileAway }));
  return bus.on('settings.updated', (updated) => compare(updated, authorOfKey));
}

function trackedValues(settings: Settings) {
  return [
    ...Object.entries(wholeSection(securitySettings(settings))).map(([key, value]) => {
      return { field: `security.${key}`, section: 'security', key, to: [value].flat().join(', ') };
    }),
    {
      field: 'libraryPublish',
      section: 'library',
      key: 'publish',
      to: settings.library?.publish === false ? 'off' : 'on',
    },
  ];
}

/** With what counts where the person has chosen nothing: each switch that they see is here. */
function wholeSection(section: SecuritySettings): Required<SecuritySettings> {
  const { webDomains = [], pcUse = 'shared' } = section;
  const [otherPcs, feedback] = [otherPcsPermission(section), feedbackPermission(section)];
  return { ...section, webDomains, pcUse, otherPcs, feedback };
}
