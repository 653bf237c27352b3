/** How many skills one expert of the author's can have. */
export const MAX_EXPERT_SKILLS = 15;
