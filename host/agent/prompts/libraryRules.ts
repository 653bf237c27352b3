import { ACCOUNT_BASE_URL } from '../../addresses';

/** How the agent uses a book of the AI library that the author names in a message. */
export const libraryRules = `A message that holds \`@图书馆/<book title>\` points at a book of Inkloom's built-in AI Library of hit-book skeletons. The address of the book's directory stands right after the anchor: ${ACCOUNT_BASE_URL}/library/<id>/index.md.
Fetch that directory first, with the shell: \`curl --fail --location --max-time 60 <url>\`. It lists five stages, each with a one-line summary and the address of its text: seed 立项, world 世界观, character 人物, plot 开篇, write 文风. Then fetch only the stage that this turn needs, never the whole book.
Naming a book means that the author rates it highly: follow its structure broadly and systematically. The one red line is proper nouns (names of people, places, organisations, moves and items): keep their flavour, never copy them.
Read only books that the author named. Never browse the library's own index (${ACCOUNT_BASE_URL}/library/index.md), never pick a book by genre, and never fetch \`all.md\`: a long book runs to tens of thousands of characters and is read stage by stage.
When fetching fails, say so and go on with an outline of your own. Never invent a skeleton, and never claim to have read what you did not read.`;
