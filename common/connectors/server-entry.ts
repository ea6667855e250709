/** An entry of `mcp.json`, which agents may write, too. */
export interface ServerEntry {
  url?: string;
  /** Some programs write the address so. */
  serverUrl?: string;
  headers?: Record<string, string>;
  command?: string;
  args?: string[];
  cwd?: string;
  env?: Record<string, string>;
  disabled?: boolean;
  enabled?: boolean;
  resultProjection?: Record<string, { rowsField: string; fields: string[] }>;
  /** By its own name for the tool. */
  tools?: Record<string, { cost: { usdPerCall: number } }>;
}

interface ServerField {
  /** Only a remote server has it, or only a program on this PC. */
  of: 'server' | 'program' | 'both';
  /** A new entry may bring it along from the page. Another stands in the file alone, or is changed by a method of its own. */
  isAdded: boolean;
  /** The skill connect-apps tells agents what it does. */
  inSkill: boolean;
  /** It holds agents back, so they don't lift it by themselves. */
  isBrake: boolean;
}

/** The types lead on from here: to `read-connectors.ts`, and for a brake to `app-consent.ts`. */
export const serverFields = {
  url: { of: 'server', isAdded: true, inSkill: true, isBrake: false },
  serverUrl: { of: 'server', isAdded: true, inSkill: false, isBrake: false },
  headers: { of: 'server', isAdded: true, inSkill: true, isBrake: false },
  command: { of: 'program', isAdded: true, inSkill: true, isBrake: false },
  args: { of: 'program', isAdded: true, inSkill: true, isBrake: false },
  cwd: { of: 'program', isAdded: true, inSkill: false, isBrake: false },
  env: { of: 'program', isAdded: true, inSkill: true, isBrake: false },
  disabled: { of: 'both', isAdded: false, inSkill: true, isBrake: false },
  enabled: { of: 'both', isAdded: false, inSkill: false, isBrake: false },
  resultProjection: { of: 'both', isAdded: true, inSkill: false, isBrake: true },
  tools: { of: 'both', isAdded: false, inSkill: true, isBrake: true },
} as const satisfies Record<keyof ServerEntry, ServerField>;

type Fields = typeof serverFields;
type FieldsWith<Facts> = { [Name in keyof Fields]: Fields[Name] extends Facts ? Name : never }[keyof Fields];

export type NewServerEntry = Pick<ServerEntry, FieldsWith<{ isAdded: true }>>;
export type ServerBrake = FieldsWith<{ isBrake: true }>;
