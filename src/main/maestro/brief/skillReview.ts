/** The maestro's standing instructions refer to this heading. */
export const SKILL_REVIEW_HEADING = 'SKILL REVIEW MISSION';

/** The fixed brief of a mission that equips a project with skills. The panel beside the terminals breaks its lines. */
export const SKILL_REVIEW_BRIEF = `${SKILL_REVIEW_HEADING}

Analyse this project and equip it with the skills that best match its stack. The mission has a dedicated live view, fed by
the skill_review_* tools. Follow this flow, in order:

1. project_memory_read, to start from what is already known.
2. Explore the project with your read tools: stack, languages, frameworks, architecture, tooling. Do not delegate this
   analysis: it is reading, not writing.
3. Search for matching skills: the installed ones first, with skill_list, then the web, for repositories of SKILL.md
   skills. Start from well-known public catalogues, such as https://github.com/anthropics/skills, and look for skills that
   match the project's technologies (for example a NestJS skill for a Nest project, a hexagonal-architecture skill for a
   hexagonal codebase).
4. skill_review_set with the "analysis" of the project, in markdown.
5. skill_review_recommend with the shortlist: name, reason and install origin (a GitHub owner and repository, or a URL).
   Only the skill of that name is installed from an origin that holds several.
   Mark candidates that are already installed or that you discarded as "skipped".
6. skill_review_install for each recommendation, one at a time. Installing only copies files; it never runs skill scripts.
7. skill_list again, to verify that the skills landed in the store.
8. project_memory_note with the durable facts that you learned (stack, architecture) and which skills the project now has.
9. skill_review_set with the final "summary" in markdown and status "done" ("failed" when the review could not be
   completed), then mission_finish.

RULES
- "analysis", "reason" and "summary" are read by the user: write them in the user's interface language, as markdown.
  Everything else stays in English.
- Recommend only skills that genuinely match the project's technologies: a few high-quality ones rather than many. An
  empty shortlist is a valid outcome for an exotic stack.
- Surface hasScripts and security warnings honestly, never hide them.`.replace(/(?<!\n)\n *(?=[^\s\d-])/g, ' ');
