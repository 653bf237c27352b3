import { CircleAlert, CircleCheck, Info, TriangleAlert } from 'lucide-react';
import type { CSSProperties } from 'react';
import { FileKindIcon } from '../FileKindIcon';
import { Icon } from '../Icon';
import { Specimen } from './Specimen';
import styles from './specimens.module.css';

const surfaces = [
  ['surface-shell', '案'],
  ['surface-panel', '纸'],
  ['surface-raised', '卡片'],
  ['surface-overlay', '浮层'],
  ['surface-inset', '凹处'],
  ['accent', '强调'],
  ['accent-fill', '填充'],
  ['accent-soft', '浅底'],
  ['surface-track', '轨道'],
  ['border-strong', '描边'],
] as const;

const notices = [
  ['success', CircleCheck, '已复制 3 个文件或文件夹'],
  ['warning', TriangleAlert, '云项目暂不支持上传本机文件'],
  ['danger', CircleAlert, '保存失败：磁盘空间不足'],
  ['info', Info, '首次打开需要更新资源，请保持应用开启。'],
] as const;

const factions = ['渡口', '河务司', '芦田', '盐帮', '未定', '庙祝', '戏班', '水下'];

const files = [
  ['Markdown', 'a.md'],
  ['文本', 'a.txt'],
  ['PDF', 'a.pdf'],
  ['图片', 'a.png'],
  ['表格', 'a.csv'],
  ['JSON', 'a.json'],
  ['代码', 'a.ts'],
  ['配置', 'a.yml'],
  ['压缩', 'a.zip'],
  ['音频', 'a.mp3'],
  ['视频', 'a.mp4'],
] as const;

const titleFont = (size: string, weight: string, tracking: string): CSSProperties => ({
  font: `var(--weight-${weight}) var(--size-${size}) / 1.4 var(--font-title)`,
  letterSpacing: `var(--track-${tracking})`,
});

export function StyleSpecimens() {
  return (
    <>
      <Specimen title="面与线" width={5}>
        <div className={styles.swatches}>
          {surfaces.map(([token, name]) => (
            <span key={token}>
              <i style={{ '--c': `var(--${token})` } as CSSProperties} />
              {name}
            </span>
          ))}
        </div>
      </Specimen>
      <Specimen title="意义" width={4}>
        <div className={styles.stack}>
          {notices.map(([kind, icon, text]) => (
            <div key={kind} className={`notice notice-${kind}`}>
              <Icon of={icon} />
              {text}
            </div>
          ))}
        </div>
      </Specimen>
      <Specimen title="阵营与热力" width={3}>
        <div className={styles.wrap}>
          {factions.map((name, index) => (
            <span key={name} className="tag" style={{ color: `var(--ps-faction-${index + 1})` }}>
              {name}
            </span>
          ))}
        </div>
        <div className="heat heat-legend">
          少
          {[1, 2, 3, 4].map((level) => (
            <i key={level} data-level={level} />
          ))}
          多
        </div>
      </Specimen>
      <Specimen title="文字" width={7}>
        <div className={styles.types}>
          <span className="fine">28</span>
          <span style={titleFont('display', 'normal', 'display')}>雾是从芦苇根上长出来的</span>
          <span className="fine">22</span>
          <span style={titleFont('heading', 'strong', 'title')}>第十二夜　卖伞人</span>
          <span className="fine">18</span>
          <span style={titleFont('title', 'strong', 'title')}>《雾渡三十六夜》</span>
          <span className="fine">14</span>
          <span className="msg-text">
            闻苇只知道，凡是老桨磕三下烟锅的夜里，一定有客。全章 1,986 字。
          </span>
          <span className="fine">13</span>
          <span>已编辑 2 个文件，接下来交给 Codex 检查伏笔。</span>
          <span className="fine">12</span>
          <span className="fine">更新于 2 分钟前 · 阅读 4 分钟</span>
        </div>
      </Specimen>
      <Specimen title="文件种类" width={5}>
        <div className={styles.three}>
          {files.map(([name, path]) => (
            <span key={name} className="row-flex">
              <FileKindIcon path={path} />
              {name}
            </span>
          ))}
          <span className="row-flex">
            <FileKindIcon kind="directory" />
            文件夹
          </span>
        </div>
      </Specimen>
    </>
  );
}
