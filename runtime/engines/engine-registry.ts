/** What the runtime needs of the engines so far. The registry itself is not built yet. */
export interface EngineRegistry {
  /** `releaseIdle` closes an engine's idle processes and says how many there were. */
  all(): { releaseIdle?(): number | Promise<number> }[];
}
