import type {
  RegionLink,
  WorldFaction,
  WorldMap,
  WorldRegion,
} from '../../../shared/records/archive';
import { Icon } from '../../kit/Icon';
import { Section, SectionNone } from '../../kit/Section';
import { colored } from '../pieces/colored';
import { withKeys } from '../pieces/withKeys';
import { holderOf, landmarkKindOf } from './landmarks';
import { landmarksWithKeys, type OpenSetting, regionsWithKeys } from './settingDetails';
import style from './WorldMapCard.module.css';

function WorldRegionItem({
  region,
  id,
  factions,
  onOpen,
}: {
  readonly region: WorldRegion;
  readonly id: string;
  readonly factions: readonly WorldFaction[] | undefined;
  readonly onOpen: OpenSetting;
}) {
  const { name, note, faction, landmarks } = region;
  const holder = holderOf(factions, faction);
  return (
    <article className={style.region} style={colored(holder?.color)}>
      <header>
        <h3 className="named">{name}</h3>
        {holder?.label && <span className={style.holder}>{holder.label}</span>}
      </header>
      {note && <p>{note}</p>}
      {Boolean(landmarks?.length) && (
        <ul>
          {landmarksWithKeys(region).map(({ key, entry }) => (
            <li key={key}>
              <button
                type="button"
                className={style.place}
                onClick={() => onOpen({ region: id, landmark: key })}
              >
                <Icon of={landmarkKindOf(entry).icon} size={15} />
                <span>
                  <b>{entry.name}</b>
                  {entry.status === 'idea' && <span className="tag tag-idea">构思</span>}
                  {entry.note && <small>{entry.note}</small>}
                </span>
              </button>
            </li>
          ))}
        </ul>
      )}
    </article>
  );
}

function RegionLinkItem({
  link: { from, to, type, status },
  regions,
  factions,
}: {
  readonly link: RegionLink;
  readonly regions: readonly WorldRegion[] | undefined;
  readonly factions: readonly WorldFaction[] | undefined;
}) {
  const ends = [from, to].map((key) => {
    const region = regions?.find((candidate) => candidate.key === key);
    const holder = holderOf(factions, region?.faction);
    return {
      name: region?.name ?? key,
      seal: <i className={style.seal} style={colored(holder?.color)} />,
    };
  });
  return (
    <li className={status === 'idea' ? style.isIdea : undefined}>
      <span>
        {ends[0]?.seal}
        {ends[0]?.name}
      </span>
      <span className={style.both}>↔</span>
      <span>
        {ends[1]?.name}
        {ends[1]?.seal}
      </span>
      {type && <span className="faint">· {type}</span>}
    </li>
  );
}

function WorldMapView({
  map: { summary, regions, factions, links },
  onOpen,
}: {
  readonly map: WorldMap;
  readonly onOpen: OpenSetting;
}) {
  return (
    <>
      {summary && <p className={style.summary}>{summary}</p>}
      {Boolean(regions?.length) && (
        <div className={style.atlas}>
          {regionsWithKeys(regions).map(({ key, entry }) => (
            <WorldRegionItem
              key={key}
              region={entry}
              id={key}
              factions={factions}
              onOpen={onOpen}
            />
          ))}
        </div>
      )}
      {Boolean(factions?.length) && (
        <ul className={style.holders}>
          {withKeys(factions, ({ key }) => key).map(({ key, entry }) => (
            <li key={key}>
              <i className={style.seal} style={colored(holderOf(factions, entry.key)?.color)} />
              {entry.label || entry.key}
              {entry.note && <span className="faint">{entry.note}</span>}
            </li>
          ))}
        </ul>
      )}
      {Boolean(links?.length) && (
        <ul className={style.links}>
          {withKeys(links, ({ from, to }) => `${from}\t${to}`).map(({ key, entry }) => (
            <RegionLinkItem key={key} link={entry} regions={regions} factions={factions} />
          ))}
        </ul>
      )}
    </>
  );
}

/** Lands and who holds them, told in words. */
export function WorldMapCard({
  map,
  title,
  onOpen,
}: {
  readonly map: WorldMap | undefined;
  readonly title: string;
  readonly onOpen: OpenSetting;
}) {
  const hasMap = map?.state === 'has';
  return (
    <Section title={title} beside={<span className="tag">{hasMap ? '有' : '无'}</span>}>
      {hasMap ? (
        <WorldMapView map={map} onOpen={onOpen} />
      ) : (
        <SectionNone>
          还没有世界地图设定。
          <br />
          在对话里说「补充世界格局」，AI 会先给分区与势力构思，你确认后进正典。
        </SectionNone>
      )}
    </Section>
  );
}
