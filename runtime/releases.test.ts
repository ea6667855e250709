import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { noticeKinds } from '../common/notice-kinds.ts';
import { metaFields } from '../common/records/line-columns.ts';
import { sharedColumns } from '../common/records/shared-columns.ts';
import { userFacts } from '../common/records/user-facts.ts';
import { specFields } from '../common/schedules/schedule-fields.ts';
import { permissionHints } from '../common/security/security-settings.ts';
import { appVersion } from '../common/version.ts';
import { peerRights } from './devices/company/company-rights.ts';
import { linkProtocol } from './devices/link/handshake.ts';
import { currentSchema } from './storage/data-file/schema-version.ts';
import { sharedTables } from './sync/shared-tables.ts';

/** What each version stores, and what it sends to other PCs. A line of a version that went out never changes. */
const releases: Record<string, { schema: number; sent: string }> = {
  '0.3.44': { schema: 139, sent: '3e7b22fc9ebb' },
  '0.3.45': { schema: 141, sent: 'f687172615e8' },
  '0.3.46': { schema: 141, sent: '75e0aabb897a' },
  '0.3.47': { schema: 142, sent: '7b625b7d470a' },
  '0.3.48': { schema: 142, sent: '8c25b27aece5' },
  '0.3.49': { schema: 143, sent: '960f98eab4b5' },
  '0.3.50': { schema: 143, sent: 'deb8ef8609a4' },
  '0.3.51': { schema: 143, sent: 'deb8ef8609a4' },
  '0.3.52': { schema: 143, sent: 'e6300b44dccd' },
  '0.3.53': { schema: 144, sent: 'ca35644958b2' },
  '0.3.54': { schema: 145, sent: '686f6d50a642' },
  '0.3.55': { schema: 145, sent: 'c845790aeb77' },
  '0.3.56': { schema: 148, sent: 'afefb5ec058d' },
  '0.3.57': { schema: 149, sent: 'afefb5ec058d' },
  '0.3.58': { schema: 149, sent: 'afefb5ec058d' },
  '0.3.59': { schema: 149, sent: '287d1bc5e892' },
  '0.3.60': { schema: 149, sent: '287d1bc5e892' },
  '0.3.61': { schema: 149, sent: '3845f2e26372' },
  '0.3.62': { schema: 151, sent: 'c2d9e85863e4' },
  '0.3.63': { schema: 151, sent: '028ddd6dc606' },
};

test('a version that stores or sends anything else than the last has a number of its own', () => {
  // What stands in a column as JSON, and what is sent beside the records.
  const names = [specFields, metaFields, noticeKinds, permissionHints, userFacts].map((table) =>
    Object.keys(table).sort(),
  );
  const sent = JSON.stringify([linkProtocol, Object.keys(peerRights).sort(), sharedTables, sharedColumns, names]);
  const now = { schema: currentSchema, sent: createHash('sha1').update(sent).digest('hex').slice(0, 12) };
  const hint =
    'What PCs of older versions would lose or misread belongs into `known-since.ts`. Then correct the line of a version that is not out yet. Else raise `appVersion` and the version in package.json, and add a line here.';
  expect(releases[appVersion], hint).toEqual(now);
  expect(Object.keys(releases).at(-1)).toBe(appVersion);
});
