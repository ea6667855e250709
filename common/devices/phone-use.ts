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
