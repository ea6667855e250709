/** The switch that stops all agent work on this PC. */
export interface WorkState {
  stopped: boolean;
  /** When it was last thrown. */
  at: number;
  /** The name of the device that stopped the work; absent for this PC. */
  stoppedFrom?: string;
  /** How many runs the stop ended. */
  stoppedRuns?: number;
  /** Turns are running or held. */
  working: boolean;
}
