/** What the runtime needs of the tool registry so far. It is not built yet. */
export interface ToolRegistry {
  get(name: string): { category: string } | undefined;
}
