import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Avatar } from '../../../common/records/agent.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../tests/support/test-company.ts';

test("the folder holds one copy of the agent's picture, or none", async () => {
  const blobs = tempFolder();
  const [png, jpeg] = ['a'.repeat(64), 'b'.repeat(64)];
  const { services, mara } = await testCompany({
    files: {
      get: (id) => ({ id, name: '', mime: id === png ? 'image/png' : 'image/jpeg', size: 1, createdAt: 1 }),
      path: (id) => join(blobs, id),
    },
  });
  const folder = services.agentCore.folder(mara);
  const copiesWith = (avatar: Avatar) => {
    writeFileSync(join(blobs, avatar.value), avatar.value);
    services.avatarMirror.sync({ ...services.agents.require(mara), avatar });
    const copies = readdirSync(folder).filter((name) => name.startsWith('avatar'));
    return copies.map((name) => [name, readFileSync(join(folder, name), 'utf8')]);
  };
  expect(copiesWith({ kind: 'image', value: png })).toEqual([['avatar.png', png]]);
  expect(copiesWith({ kind: 'image', value: jpeg })).toEqual([['avatar.jpg', jpeg]]);
  expect(copiesWith({ kind: 'initials', value: 'M' })).toEqual([]);
  services.avatarMirror.sync({ ...services.agents.require(mara), avatar: { kind: 'image', value: 'c'.repeat(64) } });
  expect(services.log.problems()).toEqual([]);
});
