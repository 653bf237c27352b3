import type { Components } from 'react-markdown';
import type { ChatModel } from '../../../shared/records/aiAccess';
import { MarkdownText } from '../../reading/MarkdownText';
import style from './Composer.module.css';
import { modelCapabilityTags } from './labels';

const SmallHeading: Components['h2'] = ({ children }) => <h4>{children}</h4>;
const components: Components = { h2: SmallHeading, h3: SmallHeading };

/** What a writing model is good at. */
export function ModelIntro({ model }: { readonly model: ChatModel }) {
  const { name, priceHint, capabilities, introMarkdown } = model;
  return (
    <section className={style.intro} aria-label={`${name} 模型介绍`}>
      <h3>
        {name}
        <span className="faint">{priceHint}</span>
      </h3>
      <p className={`wrap-tags ${style.introTags}`}>
        {modelCapabilityTags(capabilities).map((tag) => (
          <span className="tag" key={tag}>
            {tag}
          </span>
        ))}
      </p>
      <div className={`msg-text ${style.introText}`}>
        <MarkdownText text={introMarkdown} components={components} />
      </div>
      <footer>内部横评，供选型参考</footer>
    </section>
  );
}
