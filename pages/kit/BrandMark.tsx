/** The figure of the workbench. Its eyes are drawn over the picture, so that they can move. */
export function BrandMark({ size = 72 }: { readonly size?: number }) {
  return (
    <svg viewBox="0 0 224 224" width={size} height={size} role="img" aria-label="Inkloom 漾漾">
      <image href="./brand/workspace-brillet-blue.png" width="224" height="224" />
      <ellipse cx="125" cy="104" rx="16" ry="20" fill="#fff" />
      <ellipse cx="175" cy="101" rx="14" ry="19" fill="#fff" />
      <ellipse className="app-brillet-eye" cx="127" cy="105" rx="13" ry="17" fill="#355f9a" />
      <ellipse className="app-brillet-eye" cx="176" cy="102" rx="12" ry="16" fill="#355f9a" />
      <circle cx="132" cy="98" r="4.5" fill="#fff" />
      <circle cx="180" cy="95" r="4" fill="#fff" />
    </svg>
  );
}

/** The same in a circle, as the assistant's face. */
export function BrandAvatar() {
  return (
    <span className="avatar avatar-brand">
      <BrandMark size={36} />
    </span>
  );
}
