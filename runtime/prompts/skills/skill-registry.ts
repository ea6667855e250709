/** What the runtime needs of the skill registry so far. The registry itself is not built yet. */
export interface SkillRegistry {
  list(): { name: string }[];
}
