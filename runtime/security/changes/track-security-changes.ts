import type { JsonObject } from '../../../common/json.ts';
import type { ChangeAuthor } from '../../../common/records/security-change.ts';
import { unknownAuthors } from '../../../common/records/security-change.ts';
import { permissionCategories } from '../../../common/security/security-settings.ts';
import { securitySettings } from '../../../common/settings/section-readers.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import type { Services } from '../../services.ts';
import { authorOfKey } from './change-author.ts';
import { appendSecurityChanges } from './security-changes.ts';

const lists = ['readFolders', 'writeFolders', 'webDomains', 'computerApps'] as const;
const trackedKeys = ['mode', ...permissionCategories, ...lists] as const;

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
    const changes = values.flatMap(({ field, section, key, to }) => {
      const from = last[field];
      // A switch that is not stored follows the mode, so whoever changed the mode changed it.
      const follows = section === 'security' && switched && !(key in (current.security ?? {}));
      return typeof from === 'string' && from !== to
        ? [{ at, field, by: authorOf(section, follows ? 'mode' : key), from, to }]
        : [];
    });
    appendSecurityChanges(kv, changes);
    kv.set('security', 'last', Object.fromEntries(values.map(({ field, to }) => [field, to])), at);
  };
  compare(settings.get(), () => ({ kind: 'other', name: unknownAuthors.whileAway }));
  return bus.on('settings.updated', (updated) => compare(updated, authorOfKey));
}

function trackedValues(settings: Settings) {
  const security = securitySettings(settings);
  const text = (value: string | string[] = '') => [value].flat().join(', ');
  return [
    ...trackedKeys.map((key) => ({ field: `security.${key}`, section: 'security', key, to: text(security[key]) })),
    {
      field: 'libraryPublish',
      section: 'library',
      key: 'publish',
      to: settings.library?.publish === false ? 'off' : 'on',
    },
  ];
}
