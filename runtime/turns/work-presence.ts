import type { Agent } from '../../common/records/agent.ts';

/** One agent's write to a file. */
export interface FileChange {
  agentId: string;
  agentName: string;
  file: string;
  /** Equal for all spellings of the file's path. */
  key: string;
  at: number;
  runId: string;
}

/** What the runtime needs so far of the record of who works on which files. It is not built yet. */
export interface WorkPresence {
  realDir(path: string): string;
  cwdFor(agent: Agent, taskId?: string): string;
  ledger: {
    /** Others' changes to files while this agent worked on them, newest first. Each is given once. */
    takeNotes(agentId: string): Pick<FileChange, 'agentId' | 'agentName' | 'file' | 'key'>[];
    touchedBy(agentId: string): { key: string }[];
    /** The writes of all other agents in the last minutes or in running turns, newest first. */
    recentChanges(agentId: string): FileChange[];
    isRunning(runId: string): boolean;
  };
}
