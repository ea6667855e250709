import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { JsonObject } from '../../../../common/json.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';

/** A company whose agent Ben calls the secrets tools. */
export async function secretsCompany() {
  const company = await testCompany();
  const { services, ben } = company;
  const conversationId = company.chat([ben]);
  const call = toolsOf(services, ben, { conversationId });
  const json = async (name: string, args?: JsonObject) =>
    JSON.parse(JSON.stringify((await call(name, args)).structured));
  return {
    ...company,
    conversationId,
    call,
    json,
    async importText(text: string, name = 'passwords.csv') {
      const path = join(tempFolder(), name);
      writeFileSync(path, text);
      return { ...(await json('secrets.import', { path })), isKept: existsSync(path) };
    },
    /** Every table, journal included, and the log. */
    everything() {
      const tables = services.db.all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'");
      return JSON.stringify([tables.map(({ name }) => services.db.all(`SELECT * FROM "${name}"`)), services.log]);
    },
  };
}
