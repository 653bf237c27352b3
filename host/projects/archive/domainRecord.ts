import { isRecord, rawTextOf, textOf } from '../../../shared/jsonValues';
import { normalizeDomainView } from '../../../shared/pageViews';
import type { ProjectArchive, ProjectDomain, ToldThings } from '../../../shared/records/archive';
import type { PageBinding } from '../../../shared/scenes';
import { isPlaceholder } from '../placeholders';
import { normalizeDramaDomain } from './dramaSection';
import { normalizeDomainTodos } from './todos';

/** An archive may have taken what stands for the description of a new work for its story. */
function withoutPlaceholders(archive: ProjectArchive): ProjectArchive {
  const { profile } = archive;
  if (!isRecord(profile) || !Object.values(profile).some(isPlaceholder)) return archive;
  const written = Object.entries(profile).filter(([, value]) => !isPlaceholder(value));
  return { ...archive, profile: Object.fromEntries(written) };
}

/** The archive file's record, or null when the value is none. Its pages are taken as they stand. */
export function normalizeDomain(value: unknown): ProjectDomain | null {
  if (!isRecord(value) || typeof value.schemaVersion !== 'number') return null;
  const { archive, binding } = value;
  if (!isRecord(archive) || !isRecord(binding)) return null;
  const view = normalizeDomainView(value.view);
  const todos = normalizeDomainTodos(value.todos);
  const cover = textOf(value.cover);
  const drama = normalizeDramaDomain(value.drama);
  return {
    schemaVersion: value.schemaVersion,
    template: typeof value.template === 'string' ? value.template : 'novel',
    updatedAt: rawTextOf(value.updatedAt),
    stale: value.stale === true,
    archive: withoutPlaceholders(archive as ProjectArchive),
    binding: {
      pages: isRecord(binding.pages) ? (binding.pages as Record<string, PageBinding>) : {},
    },
    ...(isRecord(value.told) && { told: value.told as unknown as ToldThings }),
    ...(view && { view }),
    ...(todos && { todos }),
    ...(cover && { cover }),
    ...(drama && { drama }),
  };
}
