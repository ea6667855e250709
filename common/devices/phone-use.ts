/** A connection of a phone's app offers the phone to agents, or has closed. What is absent stays as it was. */
export interface AttachedPhone {
  deviceId: string;
  on: boolean;
  /** The connection offered it already, and has news. */
  again?: boolean;
  model?: string;
  screen?: { width: number; height: number };
  /** The person has turned phone use on. */
  ready?: boolean;
}

/** One step of an agent on a phone, on its way to the phone's app. */
export interface PhoneStep {
  deviceId: string;
  id: string;
  op: string;
  args: unknown;
  deadlineMs?: number;
  /** The run that it belongs to. */
  job?: string;
  /** The agent's name. */
  by?: string;
  /** The agent's own chat with the person. */
  chat?: string;
}

export interface PhoneStepReply {
  deviceId: string;
  id: string;
  result?: unknown;
  /** Code "off": the person has turned phone use off. */
  error?: { code: string; message: string };
}
