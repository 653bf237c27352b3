export function OverviewPage() {
  return null;
}

export const DramaOverviewPage = OverviewPage;
