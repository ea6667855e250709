/** The switch that stops all agent work on this PC. */
export interface WorkState {
  stopped: boolean;
  /** When it was last thrown. */
  at: number;
  /** The name of the device that stopped the work; absent for this PC. */
  stoppedFrom?: string;
  /** How many runs the stop ended. */
  stoppedRuns?: number;
  /** The PC was removed from the company: no agent works here again. */
  removed?: true;
  /** Turns are running or held. */
  working: boolean;
}
