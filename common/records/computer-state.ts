/** What agents do at this PC's screen, mouse and keys. */
export interface ComputerState {
  /** An agent is at it, or was until a moment ago. */
  active: boolean;
  /** The person stopped it. */
  stopped: boolean;
  /** When it last changed. */
  at: number;
  /** The name of the device that stopped it; absent for this PC. */
  stoppedFrom?: string;
  agent?: string;
  agentId?: string;
  /** The linked PC that the agent works from. */
  fromDevice?: string;
  summary?: string;
}

/** A picture of a screen for the person, or of what an agent may see there. */
export interface ScreenPicture {
  dataUrl: string;
  width: number;
  height: number;
  at: number;
  /** The programs whose windows are black in it. */
  closed?: string[];
}
