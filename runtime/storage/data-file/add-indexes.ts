import type { Database } from '../database.ts';

/** The stored file with the whole of an output that the journal has cut, for a query on `run_items`. */
export const outputFileId = "CASE WHEN json_valid(data) THEN json_extract(data, '$.outputBlob') END";
export const hasOutputFile = `instr(data, '"outputBlob":"') > 0`;

/** A line that may hold a mini-app. */
export const mayHoldApp = "instr(body, char(96, 96, 96) || 'app') > 0";

/** They only spare a search: data without them is whole, and a file with them opens in any version. */
const indexes = {
  run_items_output: `run_items (${outputFileId}) WHERE ${hasOutputFile}`,
  messages_apps: `messages (created_at) WHERE ${mayHoldApp}`,
};

export function lacksIndexes(db: Database): boolean {
  const has = (name: string) => db.get("SELECT 1 FROM sqlite_schema WHERE type = 'index' AND name = ?", [name]);
  return !Object.keys(indexes).every(has);
}

export function addIndexes(db: Database): void {
  for (const [name, on] of Object.entries(indexes)) db.exec(`CREATE INDEX IF NOT EXISTS ${name} ON ${on}`);
}
